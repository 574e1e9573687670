import type { TestProcedures } from '#renderer/test/main-process.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { SpacePush } from '#shared/spaces/conversation.ts';
import type { DriveEntry } from '#shared/spaces/drive.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import type { Space, SpaceCapabilities, SpaceMember } from '#shared/spaces/records.ts';
import type { SpaceRouteRequest } from '#shared/spaces/route-request.ts';

export const harbour: Space = {
  id: 'harbour',
  name: 'Harbour',
  description: 'Everything about the harbour',
  kind: 'team',
  owner_id: 'ann',
  conversation_id: 'c1',
  has_icon: false,
  member_count: 2,
  role: 'owner',
  created_at: '2026-01-01T00:00:00Z',
  updated_at: '2026-01-01T00:00:00Z',
};

export const ann: SpaceMember = { id: 'ann', kind: 'person', name: 'Ann', role: 'owner' };
export const ben: SpaceMember = { id: 'ben', kind: 'person', name: 'Ben', role: 'member' };
const helper = { id: 'helper', name: 'Helper', description: 'Knows the tides' };

export function driveEntry(path: string, change: Partial<DriveEntry> = {}): DriveEntry {
  return {
    id: path,
    collection: 'materials',
    type: 'file',
    path,
    version: '1',
    size_bytes: 3,
    created_by: { id: 'ben', name: 'Ben' },
    created_at: '2026-01-01T00:00:00Z',
    updated_at: '2026-01-01T00:00:00Z',
    ...change,
  };
}

const capabilities: SpaceCapabilities = {
  teams: true,
  assistant: true,
  sources: [],
  skillHub: false,
  statistics: false,
  scheduledTasks: false,
};

type Answer = (request: SpaceRouteRequest) => unknown;

interface ServiceOptions {
  /** Answers by method and path without its query ("GET /space/v1/capabilities"). They replace the usual ones. */
  answers?: Record<string, Answer>;
  offered?: Partial<SpaceCapabilities>;
}

/** Stands in for the space service. An answer refuses its request by throwing. */
export function fakeSpaceService({ answers = {}, offered = {} }: ServiceOptions = {}) {
  const requests: string[] = [];
  const pushes = new Emitter<Extract<SpacePush, { type: 'space' }>>();
  const list = (...items: unknown[]) => ({ items, next_cursor: null });
  const base = '/space/v1/spaces/harbour';
  const routes: Record<string, Answer> = {
    'GET /space/v1/capabilities': () => ({ ...capabilities, ...offered }),
    'GET /space/v1/users/me/spaces': () => list(harbour),
    'GET /space/v1/workspace/members': () => list(ann, ben, { id: 'cem', name: 'Cem' }),
    [`GET ${base}`]: () => harbour,
    [`GET ${base}/members`]: () =>
      list(ann, ben, { id: 'helper', kind: 'assistant', name: 'Helper', role: 'member' }),
    [`GET ${base}/digital-employees`]: () => list({ ...helper, can_configure: true }),
    'POST /project/v1/spaces/harbour/tasks/query': () => ({ items: [], total: 0 }),
    ...answers,
  };
  const procedures = {
    'collaborationSpace.request'(request: SpaceRouteRequest) {
      const route = `${request.method} ${request.path.split('?')[0]}`;
      requests.push(route);
      try {
        const answer = routes[route];
        if (!answer) throw new SpaceApiError(404, 'not_found');
        return { ok: true, status: 200, data: answer(request) };
      } catch (error) {
        const { status, code } = error as SpaceApiError;
        const data = { code, error: code, message: '', request_id: 'r1' };
        return { ok: false, status, data };
      }
    },
    'collaboration.onSpaceChanged': () => eventStream(pushes.on),
  } as unknown as TestProcedures;
  return { procedures, requests, push: pushes.emit.bind(pushes) };
}
