// Every browser has one.
export {};
