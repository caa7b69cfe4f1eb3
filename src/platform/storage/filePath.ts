const SCHEME = "file://";

/** The path that a "file://" address names. A percent sign that begins no valid code stands for itself. */
export function pathOf(uri: string): string {
  if (!uri.startsWith(`${SCHEME}/`)) throw new Error(`not a file address: ${uri}`);
  const path = uri.slice(SCHEME.length).replace(/(%[0-9a-f]{2})+/gi, (codes) => {
    try {
      return decodeURIComponent(codes);
    } catch {
      return codes;
    }
  });
  const parts: string[] = [];
  for (const part of path.split("/")) {
    if (part === "..") parts.pop();
    else if (part !== "" && part !== ".") parts.push(part);
  }
  return `/${parts.join("/")}`;
}
