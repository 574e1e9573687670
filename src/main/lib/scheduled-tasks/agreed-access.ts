import { createHash } from 'node:crypto';
import { getLocalProject } from '#main/lib/data/projects/project-records.ts';
import { getWorkspaceProjectById } from '#main/lib/data/projects/workspace-projects.ts';
import type { Secrets } from '#platform/shell/api.ts';
import type { AgreedAccess } from '#shared/chat-session/turn-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { agreedAccessSchema } from '#shared/scheduled-tasks/records.ts';
import { parseCronPayload } from './payload.ts';
import type { TaskRow } from './task-repository.ts';

/** The parts of a task that the user has agreed to. */
export type AgreedTask = Pick<
  TaskRow,
  'id' | 'localProjectId' | 'projectId' | 'sessionNamespace' | 'payload'
>;

interface Deps {
  secrets: () => Pick<Secrets, 'encrypt' | 'decrypt'>;
  log: CategoryLogger;
}

/**
 * Keeps what the user lets each scheduled task do unasked. It is stored encrypted and tied to the task's instructions
 * and folder, because the agent's commands can write to the database and must not be able to raise their rights.
 */
export class AgreedAccessSeal {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the payload with the access, which holds until the instructions or the folder change. */
  seal(task: AgreedTask, access: AgreedAccess): string {
    const sealed = this.#deps.secrets().encrypt(describe(task, access));
    const agreedAccess = Buffer.from(sealed).toString('base64');
    return JSON.stringify({ ...parseCronPayload(task.payload), agreedAccess });
  }

  /** Returns undefined if the user is asked during the runs, as in other tasks. */
  readonly open = (task: AgreedTask): AgreedAccess | undefined => {
    const { agreedAccess } = parseCronPayload(task.payload) ?? {};
    if (agreedAccess === undefined) return undefined;
    try {
      const text = this.#deps.secrets().decrypt(Buffer.from(agreedAccess, 'base64'));
      return agreedAccessSchema.options.find((access) => describe(task, access) === text);
    } catch (error) {
      const fields = { taskId: task.id, error: errorMessage(error) };
      // A task that was copied from another computer, for example.
      this.#deps.log.debug('Failed to read what a scheduled task may do', fields);
      return undefined;
    }
  };
}

function describe(task: AgreedTask, access: string): string {
  const { id, localProjectId, projectId, sessionNamespace, payload } = task;
  const { message, cwd, images } = parseCronPayload(payload) ?? {};
  // A project keeps its id when its folders change.
  const folders = [
    localProjectId && getLocalProject(localProjectId, sessionNamespace)?.rootPaths,
    projectId && getWorkspaceProjectById(projectId)?.path,
  ];
  const terms = JSON.stringify([id, localProjectId, projectId, message, cwd, images, folders]);
  return `scheduledTaskAccess:${access}:${createHash('sha256').update(terms).digest('hex')}`;
}
