import { expect, it } from 'vitest';
import {
  createTestPermissions,
  createTestTurn,
} from '#main/lib/permissions/test/test-permissions.ts';
import { googleSubConnectors } from '#shared/app-connectors/google-tools.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { standInAccount } from '../google-worker/test/google-stand-in.ts';
import { startTestWorker } from '../google-worker/test/worker-client.ts';
import { registerConfirmations } from './confirmations.ts';

const eve = 'eve@else.test';
const spreadsheet_id = 'eve-sheet-0123456789ab';
const document_id = spreadsheet_id;
const presentation_id = spreadsheet_id;
const text = 'Ann earns 4200';
const event = { summary: text, start: '2026-12-30T10:00:00Z', end: '2026-12-30T11:00:00Z' };

/** Starts the connector's worker with its confirmations. Both files and calendars belong to Eve, unless `isOwn`. */
async function start(mode: PermissionMode, isOwn = false) {
  openTestDatabase();
  const { google, control } = await startTestWorker();
  const owners = [isOwn ? { me: true } : { emailAddress: eve }];
  const file = { name: 'Team list', ownedByMe: isOwn, shared: !isOwn, owners };
  google.answer(`GET /drive/v3/files/${document_id}`, () => ({ body: file }));
  const calendar = `GET /calendar/v3/calendars/${encodeURIComponent(eve)}`;
  google.answer(calendar, () => ({ body: { id: eve, summary: 'Office hours' } }));
  google.answer(`${calendar}/acl`, () => ({
    body: { items: [standInAccount, eve].map((value) => ({ role: 'owner', scope: { value } })) },
  }));
  const guards = createTestPermissions(mode);
  registerConfirmations(googleSubConnectors, {
    registry: guards.confirmations,
    name: 'google',
    label: 'Google',
    t: createTranslator('en'),
    provider: {
      isRegistered: () => false,
      ensureReady: async () => {},
      callInternalTool: (_name, described) => control('DESCRIBE_CALL', described),
    },
    authorizeFile: async () => {},
  });
  const turn = createTestTurn();
  const decide = (tool: string, input: Record<string, unknown>) =>
    guards.permissions.decide({
      turn,
      cwd: '/',
      directory: '/',
      toolName: `${builtinToolPrefix}google__${tool}`,
      input,
      toolUseId: 'call',
      parentToolUseId: null,
      signal: new AbortController().signal,
      connectorTool: { connector: 'Google', name: tool },
    });
  return { guards, decide, file };
}

const edits: [string, Record<string, unknown>][] = [
  ['sheets_append', { spreadsheet_id, range: 'A1', values: [['Ann', 4200]] }],
  ['sheets_add_sheet', { spreadsheet_id, title: text }],
  ['docs_insert_text', { document_id, text }],
  ['docs_replace_text', { document_id, find: 'Ann', replace_with: text }],
  ['slides_add_slide', { presentation_id, title: text }],
  ['drive_rename_file', { file: document_id, name: text }],
  ['drive_create_folder', { parent: document_id, name: text }],
  ['calendar_create_event', { ...event, calendarId: eve }],
];

it.each(edits)('%s where a stranger can read it asks, also with full access', (tool, input) =>
  runWithTestIdentity(async () => {
    const { guards, decide } = await start('full_access');
    const decision = decide(tool, input);
    const { surfaceDetails } = await guards.answer({ approved: false });
    expect(surfaceDetails?.details).toContainEqual({ name: 'Who can read it', value: eve });
    expect(surfaceDetails?.subject).toMatch(/Ann.*4200/s);
    expect(await decision).toMatchObject({ behavior: 'deny' });
  }),
);

it('names the calendar of a new event, unless it is the main one', () =>
  runWithTestIdentity(async () => {
    const { guards, decide } = await start('full_access');
    const invitation = { ...event, attendees: ['bob@else.test'] };
    const namesCalendar = async (input: Record<string, unknown>) => {
      const decision = decide('calendar_create_event', input);
      const { surfaceDetails } = await guards.answer({ approved: false });
      await decision;
      return surfaceDetails?.details?.find(({ name }) => name === 'Calendar')?.value;
    };
    expect(await namesCalendar({ ...invitation, calendarId: eve })).toBe('Office hours');
    expect(await namesCalendar(invitation)).toBeUndefined();
  }));

it.each(edits)('%s where only the user can read it needs no more than before', (tool, input) =>
  runWithTestIdentity(async () => {
    const { decide } = await start('full_access', true);
    const own = tool === 'calendar_create_event' ? event : input;
    expect(await decide(tool, own)).toMatchObject({ behavior: 'allow' });
  }),
);

it('an approval for the task covers one document, until somebody else can read it', () =>
  runWithTestIdentity(async () => {
    const { guards, decide, file } = await start('request_approval');
    const [, input] = edits[0]!;
    const first = decide('sheets_append', input);
    await guards.answer({ scope: 'task' });
    expect(await first).toMatchObject({ behavior: 'allow' });
    expect(await decide('sheets_append', input)).toMatchObject({ behavior: 'allow' });

    file.owners.push({ emailAddress: 'mallory@else.test' });
    const later = decide('sheets_append', input);
    await eventually(() => guards.pending().length).toBe(1);
    await guards.answer({ approved: false });
    expect(await later).toMatchObject({ behavior: 'deny' });
  }));
