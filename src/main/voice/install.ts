/** Installs a voice from the catalogue, one at a time, and answers how it went. */

import type { InstallReply } from '../../bridge/families/voices.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { refusalOfVoiceId, type VoicePackage, validateVoiceEntry } from '../../core/voice/catalog.ts';
import type { InstallTracker } from './install-state.ts';
import { canUnpack } from './unpack.ts';
import { downloadVoice, type Fetch, InstallError } from './voice-downloader.ts';
import { installedSnapshot, readInstalled, registerInstalled } from './voice-store.ts';

export interface InstallContext {
  readonly voicesDir: string;
  readonly catalog: readonly VoicePackage[];
  readonly tracker: InstallTracker;
  readonly fetch: Fetch;
  /** The built thread that unpacks. */
  readonly unpacker: string;
}

export async function installVoice(ctx: InstallContext, id: string): Promise<InstallReply> {
  const { voicesDir, catalog, tracker, fetch, unpacker } = ctx;
  try {
    const pkg = catalog.find((entry) => entry.id === id);
    if (!pkg) throw new InstallError('VOICE_UNKNOWN_ID', '目录里没有这个语音包');
    const invalid = validateVoiceEntry(pkg);
    if (invalid !== null) throw new InstallError('VOICE_INVALID_ENTRY', invalid);
    const refusal = refusalOfVoiceId(pkg.id);
    if (refusal !== null) throw new InstallError('VOICE_BAD_ID', refusal);
    // An old button in some window must not remove a voice that works.
    if (await readInstalled(voicesDir, id)) {
      return { ok: true, alreadyInstalled: true, snapshot: await installedSnapshot(voicesDir) };
    }
    if (!(await canUnpack())) {
      throw new InstallError('VOICE_NO_TAR', '系统缺少 tar，无法解压语音包（Windows 10 1803+ 应自带）');
    }

    const running = tracker.snapshot().active;
    if (!tracker.begin(id, pkg.sizeBytes)) {
      const error = running?.id === id ? '这个语音包正在下载中' : '已有语音正在下载，请稍后';
      return { ok: false, error, code: 'VOICE_INSTALL_BUSY' };
    }
    const { progress: onProgress, phase: onPhase } = tracker;
    await downloadVoice({ pkg, voicesDir, fetch, unpacker, onProgress, onPhase });
    await registerInstalled(voicesDir, pkg, new Date());
    tracker.succeed();
    return { ok: true, snapshot: await installedSnapshot(voicesDir) };
  } catch (failure) {
    const code = failure instanceof InstallError ? failure.code : null;
    const error = sentenceOf(failure);
    tracker.fail(id, error, code);
    return { ok: false, error, code };
  }
}
