/** Android leaves a field as it is while something is typed into it, whatever the app has put there. */
export const FIELDS_CHANGE_LATE = true;
