/** The least side of anything that can be touched, in layout units. */
export const TOUCH_SIZE = 48;

/** Of text fields and large buttons, which often stand under each other. */
export const CONTROL_HEIGHT = 52;
