/** Where an independent relay lives, for contacts and homes away from the official one. */
export const SELF_HOSTED_ONION = "wxhf72t5l5s5k567n2iyefvwdipyeadpm6gu6faeuxyidvebhzrzddid.onion";
