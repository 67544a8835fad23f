/** The locale of the programs that we start. In one without UTF-8 they can't name a path with Chinese letters. */

/** What such a program's environment needs beside ours: a bare session, a service and `LC_ALL=C` have no such locale. */
export function utf8Locale(env: NodeJS.ProcessEnv): Record<string, string> {
  return /utf-?8/i.test(env.LC_ALL || env.LC_CTYPE || env.LANG || '') ? {} : { LC_ALL: 'C.UTF-8' };
}
