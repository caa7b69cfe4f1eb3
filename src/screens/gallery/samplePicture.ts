/** A picture with a ring in its middle, so that a wrong crop shows. */
export function samplePicture(width: number, height: number): string {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <rect width="100%" height="100%" fill="#27496d"/>
    <path d="M0 ${height}L${width / 3} ${height / 3}L${width} ${height}Z" fill="#5c8a5a"/>
    <circle cx="50%" cy="50%" r="${Math.min(width, height) / 4}" fill="#f0c674"/>
  </svg>`;
  return `data:image/svg+xml,${encodeURIComponent(drawing)}`;
}
