import type * as z from 'zod/mini';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { isDiskFull } from '#shared/errors.ts';
import { translate } from '#shared/locale/translate.ts';
import {
  changeDigitalEmployeeSchema,
  changeSpaceSchema,
  createSpaceSchema,
  type DigitalEmployee,
  MAX_SPACE_ICON_BYTES,
  memberIdsSchema,
  type SpaceCapabilities,
  type SpaceMember,
  type SpaceTaskPage,
} from '#shared/spaces/records.ts';
import { type Call, json, languageOf, type Route } from '../core/call.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';
import { readBody, refuse } from './requests.ts';
import type { SpaceService } from './space-service.ts';
import { type JoinedSpace, toSpace } from './space-store.ts';

interface SpaceCall {
  spaces: SpaceService;
  call: Call;
  identity: Identity;
  space: JoinedSpace;
}

const iconPixels = 256;
const maxIconPixels = 50_000_000;

/** Returns the routes of the space service. Membership is checked anew on each request. */
export function createSpaceRoutes(spaces: SpaceService, accounts: Accounts): Route[] {
  const route = (
    method: Route['method'],
    path: string,
    handle: (access: Access, call: Call) => unknown,
  ): Route =>
    accounts.route(method, path, async (access, call) => {
      try {
        return json((await handle(access, call)) ?? {});
      } catch (error) {
        throw isDiskFull(error) ? refuse(507, 'storage_full') : error;
      }
    });
  /** Answers 404 to anybody who is not a member, so that ids cannot be probed. */
  const onSpace = (
    method: Route['method'],
    path: string,
    handle: (request: SpaceCall) => unknown,
    limits: { owner?: boolean; team?: boolean } = {},
  ): Route =>
    route(method, path, ({ identity }, call) => {
      const space = spaces.store.findJoined(call.params.id ?? '', identity.id);
      if (!space) throw refuse(404, 'not_found');
      if (limits.owner && space.role !== 'owner') throw refuse(403, 'permission_denied');
      if (limits.team && space.kind !== 'team') throw refuse(409, 'not_a_team_space');
      return handle({ spaces, call, identity, space });
    });
  const base = '/space/v1/spaces/:id';
  const teamSettings = { owner: true, team: true };
  return [
    route('GET', '/space/v1/capabilities', ({ identity }) => describeCapabilities(identity)),
    route('GET', '/space/v1/users/me/spaces', ({ identity }) => {
      const joined = spaces.isUsed ? spaces.store.listTeams(identity.id) : [];
      return listOf(joined.map(toSpace));
    }),
    route('GET', '/space/v1/workspace/members', ({ identity }, { url }) => {
      const keyword = url.searchParams.get('keyword')?.trim().toLowerCase() ?? '';
      const colleagues = identity.organization
        ? spaces.listColleagues(identity.organization.id)
        : [identity];
      const people = colleagues.map(({ userId: id, name }) => ({ id, name }));
      return listOf(people.filter(({ name }) => name.toLowerCase().includes(keyword)));
    }),
    route('POST', '/space/v2/spaces', ({ identity }, call) => createTeam(spaces, identity, call)),
    route('POST', '/space/v1/icons', async ({ identity }, call) => ({
      icon_id: spaces.store.addIcon(identity.id, await readIcon(call)),
    })),
    onSpace('GET', base, ({ space }) => toSpace(space)),
    onSpace('PATCH', base, changeSpace, teamSettings),
    onSpace('DELETE', base, ({ space }) => spaces.delete(space.id), teamSettings),
    onSpace('POST', `${base}/leave`, leave, { team: true }),
    onSpace('GET', `${base}/icon-download-url`, ({ space }) => {
      const icon = space.iconId === null ? undefined : spaces.store.findIcon(space.iconId);
      if (!icon) throw refuse(404, 'icon_not_found');
      return { url: `data:image/webp;base64,${icon.content.toString('base64')}` };
    }),
    onSpace('GET', `${base}/members`, ({ space }) => listOf(listMembers(spaces, space.id))),
    onSpace('POST', `${base}/members/batch-get`, ({ call, space }) =>
      listOf(listMembers(spaces, space.id, requireBody(call, memberIdsSchema).member_ids)),
    ),
    onSpace('POST', `${base}/members/batch-add`, addMembers, teamSettings),
    onSpace('POST', `${base}/members/batch-remove`, removeMembers, teamSettings),
    onSpace('GET', `${base}/digital-employee`, describeAssistant),
    onSpace('GET', `${base}/digital-employees`, (request) => listOf([describeAssistant(request)])),
    onSpace('PATCH', `${base}/digital-employee`, changeAssistant, { owner: true }),
    onSpace('POST', '/project/v1/spaces/:id/tasks/query', listTasks),
    // No sources are connected here, so a space has no documents from them.
    onSpace('GET', `${base}/resource-bindings`, () => listOf([])),
    ...['members', 'owned-inner-groups'].map((list) =>
      route('GET', `/space/v1/tamblo/groups/${list}`, () => {
        throw refuse(404, 'not_found', 'no connected Tamblo account');
      }),
    ),
  ];
}

function createTeam(spaces: SpaceService, identity: Identity, call: Call): object {
  const request = requireBody(call, createSpaceSchema);
  const { name, description, icon_id: iconId, member_ids: memberIds } = request;
  if (iconId !== undefined) requireOwnIcon(spaces, identity, iconId);
  const key = call.headers['idempotency-key'];
  const creationKey = typeof key === 'string' ? key : null;
  const assistantName = translate(languageOf(call), 'localSpaces.assistant');
  return spaces.createTeamSpace(
    identity,
    { name, description, iconId, memberIds, assistantName },
    creationKey,
  );
}

function describeCapabilities({ organization }: Identity): SpaceCapabilities {
  return {
    teams: organization !== undefined,
    assistant: true,
    sources: [],
    skillHub: false,
    statistics: false,
    scheduledTasks: false,
  };
}

function listOf<Item>(items: readonly Item[]) {
  return { items, next_cursor: null };
}

function requireBody<Schema extends z.core.$ZodType>(call: Call, schema: Schema) {
  const body = readBody(call, schema);
  if (body === undefined) throw refuse(400, 'invalid_request');
  return body;
}

function changeSpace({ spaces, call, identity, space }: SpaceCall) {
  const { icon_id: iconId, ...changes } = requireBody(call, changeSpaceSchema);
  if (typeof iconId === 'string') requireOwnIcon(spaces, identity, iconId);
  spaces.update(space.id, { ...changes, ...(iconId !== undefined && { iconId }) });
  return spaces.find(identity.id, space.id);
}

function requireOwnIcon(spaces: SpaceService, identity: Identity, iconId: string): void {
  if (spaces.store.findIcon(iconId)?.uploaderId !== identity.id)
    throw refuse(404, 'icon_not_found');
}

/** An owner deletes the space instead, which would otherwise belong to nobody. */
function leave({ spaces, identity, space }: SpaceCall): void {
  if (space.role === 'owner') throw refuse(409, 'owner_cannot_leave');
  spaces.removeMembers(space.id, [identity.id]);
}

/** Returns the people in a space and its assistant, which is a member like them. */
function listMembers(
  spaces: SpaceService,
  spaceId: string,
  ids?: readonly string[],
): SpaceMember[] {
  const people = spaces.listMembers(spaceId);
  const members: SpaceMember[] = people.map(({ id, name, role }) => ({
    id,
    kind: 'person',
    name,
    role,
  }));
  const assistant = spaces.findAssistant(spaceId);
  if (assistant)
    members.push({ id: assistant.id, kind: 'assistant', name: assistant.name, role: 'member' });
  return ids ? members.filter(({ id }) => ids.includes(id)) : members;
}

function addMembers({ spaces, call, space }: SpaceCall) {
  const { member_ids: userIds } = requireBody(call, memberIdsSchema);
  spaces.addMembers(space.id, spaces.identitiesOfUsers(space.orgId, userIds));
  return listOf(listMembers(spaces, space.id, userIds));
}

/** Returns the members that are left. Removing somebody again changes nothing. */
function removeMembers({ spaces, call, space }: SpaceCall) {
  const { member_ids: userIds } = requireBody(call, memberIdsSchema);
  const removed = spaces.listMembers(space.id).filter(({ id }) => userIds.includes(id));
  if (removed.some(({ role }) => role === 'owner')) throw refuse(409, 'owner_cannot_leave');
  if (removed.length > 0) {
    spaces.removeMembers(
      space.id,
      removed.map(({ identityId }) => identityId),
    );
  }
  return listOf(listMembers(spaces, space.id));
}

function describeAssistant({ spaces, space }: SpaceCall): DigitalEmployee {
  return { ...spaces.findAssistant(space.id)!, can_configure: space.role === 'owner' };
}

function changeAssistant(request: SpaceCall): DigitalEmployee {
  const { spaces, call, space } = request;
  const { name = space.assistantName, description = space.assistantDescription } = requireBody(
    call,
    changeDigitalEmployeeSchema,
  );
  const changes = { assistantName: name, assistantDescription: description };
  // The space of a personal assistant is named after it.
  spaces.update(space.id, space.kind === 'assistant' ? { ...changes, name } : changes);
  return describeAssistant(request);
}

/** Nothing creates tasks in the project of a space yet. */
function listTasks(): SpaceTaskPage {
  return { items: [], total: 0 };
}

/** Returns the uploaded picture in the one form and size in which icons are shown. */
async function readIcon({ body, headers }: Call): Promise<Buffer> {
  const form = await new Response(new Uint8Array(body), {
    headers: { 'content-type': headers['content-type'] ?? '' },
  })
    .formData()
    .catch(() => undefined);
  const file = form?.get('file');
  if (!(file instanceof File) || file.size === 0 || file.size > MAX_SPACE_ICON_BYTES)
    throw refuse(400, 'invalid_argument');
  const icon = await readPicture('drawPicture', new Uint8Array(await file.arrayBuffer()), {
    format: 'webp',
    width: iconPixels,
    height: iconPixels,
    fit: 'cover',
    maxPixels: maxIconPixels,
  });
  if (!icon) throw refuse(400, 'invalid_argument');
  return Buffer.from(icon.data, 'base64');
}
