import { beforeEach, expect, it } from 'vitest';
import type { ProjectMove } from '#shared/sidebar/sidebar-requests.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { compareAndSwapSession } from '../chats/chat-records.ts';
import { createChatAggregate } from '../chats/create-chat.ts';
import { withSessionNamespace } from '../chats/core/session-namespace.ts';
import {
  moveProjectToSectionInTransaction,
  setProjectPin,
} from '../sidebar/operations/project-moves.ts';
import { setSidebarSort } from '../sidebar/operations/sidebar-moves.ts';
import {
  assertLocalProjectCreationSnapshot,
  getLocalProjectCreationSnapshot,
} from './creation-snapshot.ts';
import {
  createLocalProject,
  deleteLocalProject,
  listLocalProjects,
  setLocalProjectPinned,
} from './local-projects.ts';
import { getChatProjectMembershipRecord } from './membership-queries.ts';
import { requireLocalProject } from './project-records.ts';

const fields = { name: 'Taxes', icon: 'folder', iconColor: 'gray', rootPaths: [] };
const createProject = (): string => createLocalProject(fields).project.id;

beforeEach(() => void openTestDatabase());

it.each([
  [{ name: '  ' }, 'PROJECT_NAME_REQUIRED'],
  [{ icon: 'unknown' }, 'PROJECT_ICON_INVALID'],
  [{ iconColor: 'unknown' }, 'PROJECT_ICON_INVALID'],
])('refuses a project with %o', (change, code) => {
  expect(() => runWithTestIdentity(() => createLocalProject({ ...fields, ...change }))).toThrow(
    code,
  );
});

it('creates a task in a project of a namespace that is not the current one', () => {
  runWithTestIdentity(() => {
    const localProjectId = withSessionNamespace('shop', createProject);
    expect(() => getLocalProjectCreationSnapshot(localProjectId)).toThrow('Project was not found');
    const snapshot = getLocalProjectCreationSnapshot(localProjectId, testIdentityScope(), 'shop');
    assertLocalProjectCreationSnapshot(snapshot);
    const chat = { id: 'run', localProjectId, sessionNamespace: snapshot.sessionNamespace };
    createChatAggregate({ chat, subChat: { id: 'run-1' } });
    expect(getChatProjectMembershipRecord('run')).toMatchObject({ sessionNamespace: 'shop' });

    expect(() => assertLocalProjectCreationSnapshot(snapshot, testIdentityScope('bob'))).toThrow(
      'IDENTITY_SCOPE_STALE',
    );
    withSessionNamespace('shop', () => deleteLocalProject(localProjectId));
    expect(() => assertLocalProjectCreationSnapshot(snapshot)).toThrow(
      'Project changed before task creation',
    );
  });
});

it('counts renaming a task as project activity without invalidating a snapshot', () => {
  runWithTestIdentity(() => {
    const localProjectId = createProject();
    const lastRoundStartedAt = new Date(1000);
    const { chatId } = createTestConversation({ name: 'Old', localProjectId, lastRoundStartedAt });
    const snapshot = getLocalProjectCreationSnapshot(localProjectId);
    const activityAfter = (name: string): number => {
      compareAndSwapSession({ sessionId: chatId, patch: { name } });
      return +requireLocalProject(localProjectId).activityAt;
    };
    expect(activityAfter('Old')).toBe(1000);
    expect(activityAfter('New')).toBeGreaterThanOrEqual(+snapshot.updatedAt);
    expect(() => assertLocalProjectCreationSnapshot(snapshot)).not.toThrow();
  });
});

it('pins projects with and without a revision, and keeps the pins of other namespaces', () => {
  runWithTestIdentity(() => {
    const other = withSessionNamespace('shop', createProject);
    withSessionNamespace('shop', () => setProjectPin({ projectId: other, pinned: true }));
    const {
      project: { id },
      order: created,
    } = createLocalProject(fields);
    const pin = (expectedRevision: number) =>
      setLocalProjectPinned({ id, pinned: true, expectedRevision }).order;

    const order = pin(created.revision);
    expect(order).toMatchObject({ revision: created.revision + 1, pinnedProjectIds: [other, id] });
    const details = { reason: 'ORDER_REVISION_CONFLICT', latestOrder: JSON.stringify(order) };
    expect(() => pin(created.revision)).toThrow(
      expect.objectContaining({ trpcDetails: expect.objectContaining(details) }),
    );
    expect(setProjectPin({ projectId: id, pinned: true }).order).toEqual(order);
    expect(pin(order.revision).revision).toBe(order.revision + 1);
    expect(listLocalProjects().order.pinnedProjectIds).toEqual([id]);
  });
});

it('orders projects manually, and refuses a drop whose anchor or section has changed', () => {
  runWithTestIdentity(() => {
    const preferences = { pinned: 'manual', projects: 'manual', recent: 'manual' } as const;
    setSidebarSort({ preferences, expectedRevision: 0 });
    const [a, b, c] = [createProject(), createProject(), createProject()];
    const move = (projectId: string, position: ProjectMove['position'], reorderOnly?: boolean) =>
      moveProjectToSectionInTransaction({ projectId, section: 'projects', position }, reorderOnly)
        .order.manualOrder;
    expect(listLocalProjects().order.manualOrder).toEqual([c, b, a]);
    setProjectPin({ projectId: b, pinned: true });
    expect(move(c, { edge: 'after', anchorId: a })).toEqual([a, b, c]);

    const unavailable = 'Project order target is no longer available';
    expect(() => move(c, { edge: 'before', anchorId: b })).toThrow(unavailable);
    expect(() => move(b, { edge: 'start' }, true)).toThrow(unavailable);
    expect(move(b, { edge: 'end' })).toEqual([a, c, b]);
    expect(listLocalProjects().order.pinnedProjectIds).toEqual([]);
  });
});
