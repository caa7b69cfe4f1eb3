/**
 * Gives a byte count a short label: 1536 becomes "2 KB", 1572864 "1.5 MB".
 */
const KIB = 1 << 10;
const MIB = 1 << 20;

export function formatSize(bytes: number): string {
  if (bytes < KIB) return `${bytes} B`;
  return bytes < MIB ? `${Math.round(bytes / KIB)} KB` : `${(bytes / MIB).toFixed(1)} MB`;
}
