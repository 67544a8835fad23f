/** Where updates come from: a setting of the command line, the environment, or the build. */

/** Stands in until an owner sets an address; a name below .invalid never leads anywhere. */
const DEFAULT_UPDATE_BASE = 'https://updates.kovi-reader.invalid';

const BASE_FLAG = '--update-base=';
const LOOPBACK = /^http:\/\/(127\.0\.0\.1|localhost)(:\d+)?(\/|$)/;

export interface UpdateSource {
  /** Without a slash at its end. */
  readonly base: string;
  /** For a server on this machine alone; every other speaks https. */
  readonly allowHttp: boolean;
}

export function findUpdateSource(
  argv: readonly string[] = process.argv,
  env: Readonly<Record<string, string | undefined>> = process.env,
): UpdateSource {
  const named = argv.find((argument) => argument.startsWith(BASE_FLAG))?.slice(BASE_FLAG.length);
  const base = (named ?? (env.KOVI_UPDATE_BASE || DEFAULT_UPDATE_BASE)).replace(/\/+$/, '');
  return { base, allowHttp: LOOPBACK.test(base) };
}

export function isUpdateSourceSet({ base }: UpdateSource): boolean {
  return base !== '' && base !== DEFAULT_UPDATE_BASE;
}
