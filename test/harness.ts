/** The application under test: it ends with the test that started it, also when the test fails. */
import { onTestFinished } from 'vitest';
import { type App, type LaunchOptions, launchApp, removeFolder } from './launch.ts';

export type { App, LaunchOptions };
export { removeFolder };

export async function startApp(options: LaunchOptions = {}): Promise<App> {
  const app = await launchApp(options);
  onTestFinished(app.stop);
  return app;
}
