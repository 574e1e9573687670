import type * as z from 'zod';
import {
  archiveReceiptSchema,
  DEVICE_HEADER,
  membershipReceiptSchema,
  METADATA_PATH,
  projectReceiptSchema,
} from '#shared/device-sync/metadata-api.ts';
import { CodedError } from '#shared/errors.ts';
import type { MetadataClient } from './metadata-client.ts';

type Change =
  | { kind: 'update-project'; id: string; name?: string; pinned?: boolean }
  | { kind: 'delete-project' | 'archive-project-sessions'; id: string }
  | {
      kind: 'move-session';
      id: string;
      /** Null takes the task out of its project, which `expectedProjectId` names. */
      projectId?: string | null;
      expectedProjectId?: string;
    };

/** A change of a project on another computer. A repeat has the same `operationId`. */
export type ProjectCommand = Change & { remote?: { deviceId: string; operationId: string } };

export interface ProjectReceipt {
  session_project_id: string | null;
  /** Set if the change was one of a task. */
  session_id?: string | undefined;
  device_id?: string | undefined;
  updated_at: string;
}

const receiptSchemas: Partial<Record<Change['kind'], z.ZodType<ProjectReceipt>>> = {
  'move-session': membershipReceiptSchema,
  'archive-project-sessions': archiveReceiptSchema,
};

/** Has the computer that owns a project change it. Fails at once while that is off. */
export async function sendProjectCommand(
  client: Pick<MetadataClient, 'call'>,
  command: ProjectCommand,
): Promise<ProjectReceipt> {
  const { remote } = command;
  const request = toRequest(command);
  if (!remote) throw new CodedError('METADATA_COMMAND_INVALID');
  const headers = { [DEVICE_HEADER]: remote.deviceId, 'Idempotency-Key': remote.operationId };
  const schema: z.ZodType<ProjectReceipt> = receiptSchemas[command.kind] ?? projectReceiptSchema;
  const receipt = await client.call({ ...request, headers }, schema);
  const isMove = command.kind === 'move-session';
  const expectedId = isMove ? command.projectId : 'id' in command ? command.id : undefined;
  const isExpected =
    receipt.device_id === remote.deviceId &&
    (expectedId === undefined || receipt.session_project_id === expectedId) &&
    (!isMove || receipt.session_id === command.id);
  if (!isExpected) throw new CodedError('METADATA_REMOTE_RECEIPT_INVALID');
  return receipt;
}

function toRequest(command: Change): { method: string; path: string; json?: object } {
  const projectPath = (id: string): string => `${METADATA_PATH.projects}/${encodeURIComponent(id)}`;
  switch (command.kind) {
    case 'update-project': {
      const { id, name, pinned } = command;
      if (name === undefined || pinned !== undefined) break;
      return { method: 'PATCH', path: projectPath(id), json: { name } };
    }
    case 'delete-project':
      return { method: 'DELETE', path: projectPath(command.id) };
    case 'archive-project-sessions':
      return { method: 'POST', path: `${projectPath(command.id)}/sessions/archive` };
    case 'move-session': {
      const { id, projectId, expectedProjectId } = command;
      const from = projectId ?? expectedProjectId;
      if (projectId === undefined || from === undefined) break;
      const path = `${projectPath(from)}/sessions/${encodeURIComponent(id)}`;
      return { method: projectId === null ? 'DELETE' : 'PUT', path };
    }
  }
  throw new CodedError('METADATA_COMMAND_INVALID');
}
