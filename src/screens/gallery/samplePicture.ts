/** A picture with a ring in its middle, so that a wrong crop shows. */
export function samplePicture(width: number, height: number): string {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <rect width="100%" height="100%" fill="#27496d"/>
    <path d="M0 ${height}L${width / 3} ${height / 3}L${width} ${height}Z" fill="#5c8a5a"/>
    <circle cx="50%" cy="50%" r="${Math.min(width, height) / 4}" fill="#f0c674"/>
  </svg>`;
  return `data:image/svg+xml,${encodeURIComponent(drawing)}`;
}

/** The same as a photo that someone might send. */
export const SAMPLE_PHOTO =
  "data:image/webp;base64," +
  "UklGRrIAAABXRUJQVlA4TKUAAAAvX8APAGDcto2k+qY1FTaV3Y52fguIBROcpOZ/hyAmTXqug5/96T/Dtm3DWFLb7ZRW/wr6" +
  "j7j/eH/03+PrQN1L+4AhsQDgH/S/wZJYCMzRpf7VlpkhrfD6gX1gH7x+sMSZffCxgbDsaooKJUUFAP8A4kWFkXTBB6xIlhTW" +
  "BJd7wJ5cmR9wRqRyAtkFBZfJBQ/n2QUXZ8kFIdvsgpRlcsHMmFr/AAAA";
