/** The least side of anything that can be touched, in layout units. */
export const TOUCH_SIZE = 48;

/** Of text fields and large buttons, which often stand under each other. */
export const CONTROL_HEIGHT = 52;

/** Below the last row of a page: `bottom` is what the phone's own buttons take, and nothing over a keyboard. */
export const roomBelow = (bottom: number): number => Math.max(bottom, 4) + 8;
