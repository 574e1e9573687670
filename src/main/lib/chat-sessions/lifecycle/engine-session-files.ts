import { getDevizovevDir, getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { withSdkConfigDirectory } from '#platform/agent-sdk/session/transcript-paths.ts';

interface Deps {
  configDirectory: () => string;
  temporaryDirectory: () => string;
}

interface EngineSession {
  sessionId: string;
  /** The working directory that it has. */
  cwd: string;
}

/** What the engine itself keeps of a conversation. Only for conversations without an open agent. */
export class EngineSessionFiles {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Gives a new session the conversation up to that message. */
  async fork(
    { sessionId, cwd }: EngineSession,
    copy: { newSessionId: string; lastMessageId: string },
  ): Promise<void> {
    const { forkSession } = await import('#platform/agent-sdk/session/session-files.ts');
    await this.#inPlace(() => forkSession(sessionId, { dir: cwd, ...copy }));
  }

  async delete({ sessionId, cwd }: EngineSession): Promise<void> {
    const { deleteSession } = await import('#platform/agent-sdk/session/session-files.ts');
    const temporaryDirectory = this.#deps.temporaryDirectory();
    await this.#inPlace(() => deleteSession(sessionId, { dir: cwd, temporaryDirectory }));
  }

  #inPlace(work: () => Promise<void>): Promise<void> {
    return withSdkConfigDirectory(this.#deps.configDirectory(), work);
  }
}

export const engineSessionFiles = new EngineSessionFiles({
  configDirectory: getDevizovevDir,
  temporaryDirectory: () => getDevizovevPath('tmp'),
});
