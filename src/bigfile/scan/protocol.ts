/** What the main thread and a scan worker tell each other. */

import type { FileSource } from '../reads.ts';
import type { Slice, SliceResult, Task, TaskKind } from './tasks.ts';

export interface WorkerStart {
  /** Holds the worker's heartbeat. */
  readonly beat: SharedArrayBuffer;
}

export interface SliceRequest {
  /** Absent when the worker's last slice was of the same task. */
  readonly task: Task<TaskKind> | null;
  readonly source: FileSource;
  readonly slice: Slice;
}

export interface SliceReply {
  readonly result: SliceResult<unknown> | null;
  readonly error?: string;
}
