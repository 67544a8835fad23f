/** Works on tables in a thread of its own. */

import { serveWork } from '../work-threads.ts';
import { TABLE_WORK } from './work.ts';

serveWork(TABLE_WORK);
