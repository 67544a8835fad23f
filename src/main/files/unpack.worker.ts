/** Unpacks books in a thread of its own. */

import { serveWork } from '../work-threads.ts';
import { BOOK_WORK } from './book-work.ts';

serveWork(BOOK_WORK);
