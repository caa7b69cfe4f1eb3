/** Lets the space key press switches, tabs and radio buttons, as it does buttons. */
export type PressWithSpaceKey = () => void;
