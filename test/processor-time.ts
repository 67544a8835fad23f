/** How long a piece of work takes, whatever else keeps the machine busy. */

/** In milliseconds of processor time. */
export function processorMs(work: () => unknown): number {
  const before = process.cpuUsage();
  work();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}
