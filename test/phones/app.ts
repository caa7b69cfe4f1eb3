// What tests can call in a phone: one line for each module of the app's core.
export { bootPlatform } from "@/platform/boot";
