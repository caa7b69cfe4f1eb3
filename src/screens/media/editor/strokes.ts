import { PICTURE_UNITS, type Point } from "./place";

/** A line of the pen, in units of the picture. */
export interface PenStroke {
  /** "M 12.0 40.5 L 13.2 41.0" */
  d: string;
  color: string;
  width: number;
}

const written = ({ x, y }: Point): string => `${x.toFixed(1)} ${y.toFixed(1)}`;

export const startPath = (point: Point): string => `M ${written(point)}`;
export const continuePath = (d: string, point: Point): string => `${d} L ${written(point)}`;

/** Touched in one point only. */
export const isDot = (d: string): boolean => !d.includes("L");

/** With an end that can't be seen: a line that ends where it begins isn't drawn by everything. */
export const drawnPath = (d: string): string => `${d} l 0.01 0`;

/** As on a picture that is mirrored. */
export const mirrorStroke = (stroke: PenStroke): PenStroke => ({
  ...stroke,
  d: stroke.d.replace(
    /([ML]) (\S+)/g,
    (_, letter, x) => `${letter} ${(PICTURE_UNITS - Number(x)).toFixed(1)}`,
  ),
});
