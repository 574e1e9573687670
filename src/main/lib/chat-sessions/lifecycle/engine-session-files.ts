import path from 'node:path';
import { removeHarnessStorage } from '#main/lib/agent-engines/harness-storage/harness-storage.ts';
import { getDevizovevDir, getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import type { TranscriptEntry } from '#platform/agent-sdk/session/transcript-format.ts';
import { withSdkConfigDirectory } from '#platform/agent-sdk/session/transcript-paths.ts';

interface Deps {
  configDirectory: () => string;
  temporaryDirectory: () => string;
}

interface EngineSession {
  sessionId: string;
  /** The session's working directory. */
  cwd: string;
}

/** Reads, copies and deletes the files in which the engine keeps a conversation. */
export class EngineSessionFiles {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Reads the session's transcript. Throws if there is none. */
  async read({ sessionId, cwd }: EngineSession): Promise<TranscriptEntry[]> {
    const { readSession } = await import('#platform/agent-sdk/session/session-files.ts');
    return this.#inConfigDirectory(() => readSession(sessionId, { dir: cwd }));
  }

  /** Copies the transcript up to `lastMessageId` into a new session. The records keep their ids. */
  async fork(
    { sessionId, cwd }: EngineSession,
    copy: {
      newSessionId: string;
      lastMessageId: string;
      copiedFolder: { from: string; to: string };
    },
  ): Promise<void> {
    const { forkSession } = await import('#platform/agent-sdk/session/session-files.ts');
    await this.#inConfigDirectory(() => forkSession(sessionId, { dir: cwd, ...copy }));
  }

  async delete({ sessionId, cwd }: EngineSession): Promise<void> {
    const { deleteSession } = await import('#platform/agent-sdk/session/session-files.ts');
    const temporaryDirectory = this.#deps.temporaryDirectory();
    await this.#inConfigDirectory(() => deleteSession(sessionId, { dir: cwd, temporaryDirectory }));
  }

  /** Deletes the task's history from the engines that run as child processes. */
  async deleteTask(chatId: string): Promise<void> {
    const { getResidentAcpPool } = await import('#main/lib/agent-engines/acp/resident-pool.ts');
    // A resident process outlives its session and keeps the task's database open.
    getResidentAcpPool().stopIdle();
    const home = this.#deps.configDirectory();
    await removeHarnessStorage(chatId, (...segments) => path.join(home, ...segments));
  }

  #inConfigDirectory<Result>(work: () => Promise<Result>): Promise<Result> {
    return withSdkConfigDirectory(this.#deps.configDirectory(), work);
  }
}

export const engineSessionFiles = new EngineSessionFiles({
  configDirectory: getDevizovevDir,
  temporaryDirectory: () => getDevizovevPath('tmp'),
});
