/** The system runs one instance of the app. */
export const claimPhone = async (): Promise<boolean> => true;
