import type { SessionStatus } from '#shared/cloud-sessions/protocol.ts';
import type { OtherComputer } from '../device-sync/directory.ts';
import type { CloudScope } from './cloud-scope.ts';

/** What a window needs to know before it offers tasks that run in the background. */
export interface CloudCapabilities {
  /** False while nobody is signed in and while the identity's credential recovers. */
  ready: boolean;
  scope: CloudScope;
  /** Where the tasks run. */
  place: { kind: 'this-computer' } | { kind: 'server'; name: string };
  /** Why no task can start. Tasks that exist can still be read. */
  obstacle?: 'not-offered' | 'service-unavailable' | 'no-sandbox' | 'no-model';
  admission: {
    userId: string | null;
    orgId: string | null;
    passed: boolean;
    /** Changes with everything that the admission depends on. */
    contextKey: string;
  };
}

/** A task in lists. */
export interface CloudTaskItem {
  ref: { id: string };
  title: string;
  status: SessionStatus;
  isPinned: boolean;
  unreadCount: number;
  createdAt: string;
  updatedAt?: string;
  /** The model that was chosen for the task. Without one, it uses the default. */
  modeId?: string;
  /** The automation that has started the task. */
  automationId?: string;
  /** The schedule that has started the task. */
  schedulerTaskId?: string;
  /** The computer on which the task runs, if it is another one of the user. */
  computer?: OtherComputer;
  /** The project to which the task belongs. It is one of its computer, or of any if the task runs in the background. */
  projectId?: string;
}
