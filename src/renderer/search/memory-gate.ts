/** The strip that asks how a scan goes on when the window's memory is full, and the line that tells how far a scan is. */

import { fmtNum } from '../../core/text/format-numbers.ts';
import type { Memory } from './free-memory.ts';
import type { TabElements } from './markup.ts';

export interface GateQuestion {
  readonly usedKB: number;
  /** Hits held so far. */
  readonly matched: number;
  readonly resume: () => void;
  /** Writes all matching lines into a file instead. Absent where that isn't offered. */
  readonly extract?: () => void;
}

export interface Gate {
  /** Asks; a question that is open already gives way to this one. */
  open(question: GateQuestion): void;
  /** Forgets the question. What becomes of the scan, the caller decides. */
  close(): void;
  /** Null hides the line. */
  showProgress(text: string | null): void;
}

export const megabytes = (kb: number): string => fmtNum(Math.round(kb / 1024));

export function createGate({ gate, progress }: TabElements, memory: Memory, stopScan: () => void): Gate {
  let question: GateQuestion | null = null;

  function close(): void {
    question = null;
    gate.strip.classList.remove('on');
  }

  function showProgress(text: string | null): void {
    progress.row.classList.toggle('on', text !== null);
    progress.text.textContent = text;
  }

  /** Closes first: the answer may ask anew. */
  function answer(act: (asked: GateQuestion) => void): void {
    const asked = question;
    close();
    if (asked) act(asked);
  }

  gate.continue.addEventListener('click', () => {
    memory.raise();
    answer(({ resume }) => resume());
  });
  gate.extract.addEventListener('click', () => answer(({ extract }) => extract?.()));
  for (const button of [gate.stop, progress.stop]) {
    button.addEventListener('click', () => {
      close();
      stopScan();
    });
  }

  return {
    close,
    showProgress,
    open(asked) {
      question = asked;
      const use = `本窗口内存 ${megabytes(asked.usedKB)} MB（阈值 ${megabytes(memory.limitKB)} MB）`;
      gate.message.textContent = `已取回 ${fmtNum(asked.matched)} 条，${use}。继续会占用更多内存；也可以改为把全部匹配行写入文件。`;
      gate.extract.hidden = !asked.extract;
      gate.strip.classList.add('on');
      showProgress(null);
    },
  };
}
