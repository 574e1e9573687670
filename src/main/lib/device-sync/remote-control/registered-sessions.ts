import * as z from 'zod';
import type { ServiceClient } from '#main/auth/api/service-client.ts';
import { ServiceError } from '#main/auth/api/service-client.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getRcRemoteSessionIdBySubChatId, listRcSubChatIds } from './session-mapping.ts';

/** A conversation that remote clients can be offered. */
export interface LocalSession {
  localSessionId: string;
  title?: string | undefined;
  lastActiveAt?: Date | undefined;
  cwd?: string | undefined;
  model?: string | undefined;
  projectName?: string | undefined;
  additionalDirectories?: readonly string[];
}

/** Describes a conversation to the remote-control service. */
export function toDescriptor(session: LocalSession, machineName: string): object {
  const { localSessionId, title, lastActiveAt, cwd, model, projectName } = session;
  const { additionalDirectories: directories = [] } = session;
  return {
    local_session_id: localSessionId,
    ...(title !== undefined && { title }),
    ...(lastActiveAt && { last_active_at: lastActiveAt.toISOString() }),
    context: {
      ...(cwd && { cwd }),
      ...(model !== undefined && { model }),
      ...(projectName !== undefined && { project_name: projectName }),
      ...(machineName && { machine_name: machineName }),
      client_type: 'devizovev',
      local_session_id: localSessionId,
    },
    ...(directories.length > 0 && { additional_directories: directories.map(toDirectory) }),
  };
}

const toDirectory = (path: string): { path: string } => ({ path });

const resultSchema = z.object({
  local_session_id: z.string().min(1),
  session_id: z.string().catch(''),
  status: z.enum(['created', 'skipped', 'failed']),
  error: z.string().optional().catch(undefined),
});

export interface RegistrationResult {
  localSessionId: string;
  /** Empty if the service has no session. */
  sessionId: string;
  status: 'created' | 'skipped' | 'failed';
  error?: string;
}

/** Reads the answer to a registration. Results that are malformed are left out. */
export function parseResults(answer: unknown): RegistrationResult[] {
  const results: unknown = isRecord(answer) ? answer.results : undefined;
  if (!Array.isArray(results)) return [];
  return results.flatMap((entry: unknown) => {
    const result = resultSchema.safeParse(entry).data;
    if (!result) return [];
    const { local_session_id: localSessionId, session_id: sessionId, status, error } = result;
    return { localSessionId, sessionId, status, ...(error !== undefined && { error }) };
  });
}

interface Deps {
  /** A client of the remote-control center. */
  client: Pick<ServiceClient, 'send'>;
  listRegisterableSessions: () => readonly { subChatId: string; additionalDirectories: string[] }[];
  /** Returns whether a connection keeps the conversation's record up to date itself. */
  isAttached: (subChatId: string) => boolean;
  log: CategoryLogger;
}

/** Keeps what the remote-control service knows of registered conversations up to date. */
export class RegisteredSessions {
  readonly #deps: Deps;
  /** What the service has accepted since the start, as JSON, by conversation. */
  readonly #titles = new Map<string, string>();
  readonly #directories = new Map<string, string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async register(
    sessions: readonly LocalSession[],
    machineName: string,
  ): Promise<RegistrationResult[]> {
    if (sessions.length === 0) return [];
    const descriptors = sessions.map((session) => toDescriptor(session, machineName));
    const json = { sessions: descriptors };
    return parseResults(
      (await this.#deps.client.send({ method: 'POST', path: 'sessions/batch', json })).data,
    );
  }

  /** Sends a new title of a conversation that no connection keeps up to date. Never throws. */
  async syncTitleForRegisteredSession(subChatId: string, title: string): Promise<void> {
    const text = title.trim();
    if (text === '') return;
    const body = { title: text, is_ai_title_generated: true };
    await this.#patch(subChatId, { what: 'title', body, synced: this.#titles });
  }

  /** Sends the further folders in which a conversation works, if they have changed. Never throws. */
  async syncWorkspaceDirsForRegisteredSession(
    subChatId: string,
    directories: readonly string[],
  ): Promise<void> {
    const body = { additional_directories: directories.map(toDirectory) };
    const synced = this.#directories;
    await this.#patch(subChatId, { what: 'additional_directories', body, synced });
  }

  /** Sends the folders of all registered conversations that no connection keeps up to date. */
  async reconcileRegisteredWorkspaceDirs(): Promise<void> {
    const { listRegisterableSessions, isAttached, log } = this.#deps;
    const mapped = listRcSubChatIds();
    if (mapped.size === 0) return;
    const sessions = listRegisterableSessions();
    const eligible = sessions.filter(
      ({ subChatId }) => mapped.has(subChatId) && !isAttached(subChatId),
    );
    for (const { subChatId, additionalDirectories } of eligible) {
      await this.syncWorkspaceDirsForRegisteredSession(subChatId, additionalDirectories);
    }
    if (eligible.length === 0) return;
    const counts = { mapped: mapped.size, scanned: sessions.length, eligible: eligible.length };
    log.info('workspace-dirs reconcile', counts);
  }

  async #patch(
    subChatId: string,
    { what, body, synced }: { what: string; body: object; synced: Map<string, string> },
  ): Promise<void> {
    const { client, log } = this.#deps;
    const text = JSON.stringify(body);
    const remoteSessionId = getRcRemoteSessionIdBySubChatId(subChatId);
    if (remoteSessionId === undefined || synced.get(subChatId) === text) return;
    try {
      const path = `sessions/${encodeURIComponent(remoteSessionId)}`;
      await client.send({ method: 'PATCH', path, json: body });
      synced.set(subChatId, text);
    } catch (error) {
      const { reason, status } = error instanceof ServiceError ? error.failure : {};
      if (reason === 'signed-out') return;
      if (reason === 'refused') {
        log.warn(`registered-session ${what} PATCH non-ok`, { remoteSessionId, status });
        return;
      }
      const fields = { remoteSessionId, error: errorMessage(error) };
      log.debug(`registered-session ${what} PATCH error`, fields);
    }
  }
}
