import { existsSync } from 'node:fs';
import { readdir, rename } from 'node:fs/promises';
import path from 'node:path';
import { copySessionDataToSdkProject } from '#main/lib/chat-sessions/lifecycle/new-session.ts';
import { identityHash } from '#main/lib/data/paths/path-layout.ts';
import {
  isValidSessionId,
  listTranscriptProjectDirectoryCandidates,
} from '#platform/agent-sdk/session/transcript-paths.ts';
import { copySessionTranscript } from '#main/lib/data-import/workflow/session-transcripts.ts';
import type { IdentityClaim } from '../component.ts';
import { claimedFolders } from '../workspaces/claimed-folders.ts';
import type { ClaimedChat } from './claimed-chats.ts';

/**
 * Copies what the engine has stored about conversations whose folder has moved. The engine looks for it by the folder, and
 * the copies name the new one.
 */
export class SessionFiles {
  readonly #claim: IdentityClaim;
  /** Has the same layout as the directory in which the engine looks. */
  readonly #copies: string;

  constructor(claim: IdentityClaim) {
    this.#claim = claim;
    const { temporaryDirectory, identityKey } = claim;
    this.#copies = path.join(temporaryDirectory, `sessions-${identityHash(identityKey)}`);
  }

  async copy({ sessionIds, workspace }: ClaimedChat): Promise<void> {
    const { source, signal, assertCurrent } = this.#claim;
    const folders = claimedFolders(this.#claim);
    const cwd = folders.move(workspace);
    if (cwd === workspace) return;
    const projects = path.join(source.roots.sdkRoot, 'projects');
    const directories = listTranscriptProjectDirectoryCandidates(workspace);
    for (const sessionId of sessionIds.filter((id) => isValidSessionId(id))) {
      const transcripts = directories.map((name) =>
        path.join(projects, name, `${sessionId}.jsonl`),
      );
      const transcript = transcripts.find((file) => existsSync(file));
      if (transcript === undefined) continue;
      const target = { sessionId, cwd, configDirectory: this.#copies };
      await copySessionTranscript(transcript, target, (value) => folders.move(value), signal);
      // It skips the transcript, which is there already.
      await copySessionDataToSdkProject(path.dirname(transcript), sessionId, cwd, this.#copies);
      assertCurrent();
    }
  }

  /** Prepares the copies to be put in their place. Call it after the last one. */
  async stage(): Promise<void> {
    const copies = path.join(this.#copies, 'projects');
    if (!existsSync(copies)) return;
    const { source, stage } = this.#claim;
    for (const name of await readdir(copies)) {
      await rename(
        path.join(copies, name),
        stage(path.join(source.roots.sdkRoot, 'projects', name)),
      );
    }
  }
}
