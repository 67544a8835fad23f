/** Works on files and folders in a thread of its own. */

import { serveWork } from '../work-threads.ts';
import { FILE_WORK } from './file-work.ts';

serveWork(FILE_WORK);
