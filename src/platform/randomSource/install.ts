interface Scope {
  crypto?: object;
}

/** Gives the global `crypto.getRandomValues` to a platform that lacks it. */
export function installRandomValues(scope: Scope, fill: (bytes: Uint8Array) => void): void {
  scope.crypto ??= {};
  if ("getRandomValues" in scope.crypto) return;
  Object.assign(scope.crypto, {
    getRandomValues<T extends ArrayBufferView | null>(array: T): T {
      if (array) fill(new Uint8Array(array.buffer, array.byteOffset, array.byteLength));
      return array;
    },
  });
}
