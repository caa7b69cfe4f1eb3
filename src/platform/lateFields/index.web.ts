export const FIELDS_CHANGE_LATE = false;
