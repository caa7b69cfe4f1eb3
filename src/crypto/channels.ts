/**
 * The cryptography of public channels. A channel has a key of its own, which signs its manifest and
 * what its owner does; its posts are signed by their authors and sealed for its members.
 */

export { CHANNEL_ID_BYTES } from "./channels/bytes";
export * from "./channels/chain";
export * from "./channels/contentKey";
export * from "./channels/identity";
export * from "./channels/manifest";
export * from "./channels/ownerActions";
export * from "./channels/postBody";
export * from "./channels/posts";
