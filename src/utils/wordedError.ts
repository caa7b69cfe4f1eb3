/** Its message is written for people, in their language. Any other's is for whoever looks for the fault. */
export class WordedError extends Error {}
