import {
  archiveLocalProjectChats,
  createLocalProject,
  updateLocalProject,
} from '#main/lib/data/projects/local-projects.ts';
import {
  LocalProjectError,
  type LocalProjectErrorCode,
} from '#main/lib/data/projects/local-project-error.ts';
import { requireLocalProject } from '#main/lib/data/projects/project-records.ts';
import { moveTaskToLocalProject } from '#main/lib/data/sidebar/operations/task-moves.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { projectColors, projectIcons } from '#shared/sidebar/project-records.ts';
import type { ProjectHost, UpdateSessionRequest } from '../session-sdk/api.ts';
import type { SessionSdkStatus } from '../session-sdk/error-codes.ts';
import {
  DesktopSessionSdkError,
  invalidRequest,
  type SessionSdkReason,
  toSessionSdkError,
} from '../session-sdk/errors.ts';
import { findLocalProjectId, toPublicProjectId } from './project-ids.ts';
import { findSessionChat } from './session-rows.ts';

/** Lets other devices create and change the projects of this computer. */
export function createProjectSdkHost(deleteProject: (id: string) => void): ProjectHost {
  return {
    async createProject({ name }) {
      return change(() => {
        const [icon, iconColor] = [projectIcons[0], projectColors[0]];
        const { project } = createLocalProject({ name, icon, iconColor, rootPaths: [] });
        return toReceipt(toPublicProjectId(project.id), project.updatedAt);
      });
    },
    async updateProject({ projectId, name }) {
      return change(() => {
        const project = requireLocalProject(requireLocalId(projectId));
        const { updatedAt: expectedUpdatedAt } = project;
        const { updatedAt } = updateLocalProject({ ...project, name, expectedUpdatedAt });
        return toReceipt(projectId, updatedAt);
      });
    },
    async removeProject({ projectId }) {
      return change(() => {
        deleteProject(requireLocalId(projectId));
        return toReceipt(projectId, new Date());
      });
    },
    async archiveProjectSessions({ projectId }) {
      return change(() => {
        const { count: archivedCount } = archiveLocalProjectChats(requireLocalId(projectId));
        return { projectId, archivedAt: new Date().toISOString(), archivedCount };
      });
    },
  };
}

type MembershipUpdate = Pick<UpdateSessionRequest, 'sessionId' | 'patch' | 'expectedProjectId'>;

/** Moves a session into a project, or out of its project. */
export function updateSessionProjectMembership(request: MembershipUpdate): void {
  const { sessionId, patch, expectedProjectId } = request;
  if (patch.projectId === undefined) {
    throw invalidRequest('patch.projectId must be present when projectId is in updateMask');
  }
  const targetProjectId = patch.projectId === null ? null : requireLocalId(patch.projectId);
  const expected = expectedProjectId === undefined ? null : findLocalProjectId(expectedProjectId);
  if (expected === undefined) throw toProjectSdkError(new LocalProjectError('PROJECT_CHANGED'));
  // The application may have ended before the answer to the same request was stored.
  if (findSessionChat(sessionId)?.localProjectId === targetProjectId) return;
  change(() =>
    moveTaskToLocalProject({
      chatId: sessionId,
      targetProjectId,
      ...(expected !== null && { expectedProjectId: expected }),
    }),
  );
}

function toReceipt(projectId: string, updatedAt: Date) {
  return { projectId, updatedAt: updatedAt.toISOString() };
}

function requireLocalId(projectId: string): string {
  const id = findLocalProjectId(projectId);
  if (id !== undefined) return id;
  throw toProjectSdkError(new LocalProjectError('PROJECT_NOT_FOUND'));
}

function change<Result>(work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    if (error instanceof LocalProjectError) throw toProjectSdkError(error);
    const known = toSessionSdkError(error);
    if (known.code !== 'INTERNAL') throw known;
    const message = 'Project operation failed';
    createCategoryLogger('MobileRemote').error(message, { error: errorMessage(error) });
    throw new DesktopSessionSdkError('INTERNAL', 'INTERNAL', message);
  }
}

type Failure = readonly [SessionSdkStatus, SessionSdkReason, string];

const invalid: Failure = [
  'INVALID_ARGUMENT',
  'INVALID_REQUEST',
  'the project cannot be changed like this',
];
const failures: Record<LocalProjectErrorCode, Failure> = {
  CHAT_NOT_FOUND: ['NOT_FOUND', 'SESSION_NOT_FOUND', 'no such session'],
  CHAT_NOT_MOVABLE: invalid,
  LOCAL_PROJECT_NOT_ALLOWED: ['UNIMPLEMENTED', 'UNSUPPORTED_OPERATION', 'projects are unavailable'],
  ORDER_REVISION_CONFLICT: ['INTERNAL', 'INTERNAL', 'the project order has changed'],
  PROJECT_CHANGED: [
    'ABORTED',
    'PROJECT_MEMBERSHIP_CONFLICT',
    'session project membership has changed',
  ],
  PROJECT_ICON_INVALID: invalid,
  PROJECT_NAME_REQUIRED: invalid,
  PROJECT_NOT_FOUND: ['NOT_FOUND', 'PROJECT_NOT_FOUND', 'no such project'],
  ROOT_PATH_INVALID: invalid,
  ROOT_PATH_LIMIT_EXCEEDED: invalid,
};

/** Returns the failure as other devices may see it. Its own message can name folders of this computer. */
export function toProjectSdkError(error: LocalProjectError): DesktopSessionSdkError {
  return new DesktopSessionSdkError(...failures[error.code as LocalProjectErrorCode]);
}
