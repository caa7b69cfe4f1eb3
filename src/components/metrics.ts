/** The least side of anything that can be touched, in layout units. */
export const TOUCH_SIZE = 44;
