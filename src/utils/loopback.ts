const LOOPBACK_URL = /^(https?|wss?):\/\/(10\.0\.2\.2|localhost|127\.0\.0\.1)(:\d+)?(\/|$)/i;

/** Whether the address leads to this very device, where a relay under development runs. */
export const isLoopbackUrl = (url: string): boolean => LOOPBACK_URL.test(url);
