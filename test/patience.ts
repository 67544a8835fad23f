/** A dozen applications and browsers run at once, beside whatever else the machine does. */

/** What has to come is waited for so long. Nothing is late because of the machine. */
export const LONGEST_WAIT_MS = 60_000;
