import { expect, it } from 'vitest';
import { ToolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { googleSubConnectors } from '#shared/app-connectors/google-tools.ts';
import { workerTools } from '#shared/app-connectors/worker-protocol.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { startTestWorker } from '../google-worker/test/worker-client.ts';
import { registerConfirmations } from './confirmations.ts';

/** Registers the confirmations of a worker that talks to a stand-in for Google. */
async function openConfirmations(seed?: object) {
  const { google, control } = await startTestWorker({ seed });
  const registry = new ToolConfirmationRegistry();
  registerConfirmations(googleSubConnectors, {
    registry,
    name: 'google',
    label: 'Google',
    t: createTranslator('en'),
    provider: {
      isRegistered: () => false,
      ensureReady: async () => {},
      callInternalTool: (name, input) => {
        expect(name).toBe(workerTools.DESCRIBE_CALL);
        return control('DESCRIBE_CALL', input);
      },
    },
    authorizeFile: async () => {},
  });
  const resolve = (tool: string) => registry.resolve(`${builtinToolPrefix}google__${tool}`);
  const call = {
    subChatId: 'sub',
    toolUseId: 'call',
    signal: new AbortController().signal,
    replaceInput: () => {},
  };
  return { google, resolve, call };
}

const ann = { me: true, emailAddress: 'ann@example.com' };
const eve = { emailAddress: 'eve@else.test' };

it.each([
  ['of the user', { ownedByMe: true, shared: false, owners: [ann] }, 'ordinary', undefined],
  [
    'that the user shares',
    {
      ownedByMe: true,
      shared: true,
      owners: [ann],
      permissions: [
        { role: 'owner', ...ann },
        { role: 'reader', type: 'anyone' },
      ],
    },
    false,
    'anyone_with_link',
  ],
  ['of a stranger', { ownedByMe: false, shared: true, owners: [eve] }, false, 'eve@else.test'],
  ['of a team', { driveId: 'team' }, false, 'Sales team'],
])('asks before a file goes to a folder %s: %s', (_owner, folder, outcome, audience) =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const { google, resolve, call } = await openConfirmations();
    const files = 'GET /drive/v3/files';
    const ids = { file: 'salaries-0123456789abc', folder: 'folder-0123456789abcdef' };
    google.answer(`${files}/${ids.file}`, () => ({ body: { name: 'Salaries.xlsx' } }));
    google.answer(`${files}/${ids.folder}`, () => ({ body: { name: 'Reports', ...folder } }));
    google.answer('GET /drive/v3/drives/team', () => ({ body: { name: 'Sales team' } }));
    for (const tool of ['drive_copy_file', 'drive_move_file']) {
      const asked: string[] = [];
      const ask = async ({ surfaceDetails }: { surfaceDetails: ApprovalDescription }) => {
        asked.push(surfaceDetails.details?.[0]?.value ?? '', surfaceDetails.subject);
        return false;
      };
      expect(await resolve(tool)?.(ids, { ...call, ask })).toBe(outcome);
      expect(asked).toEqual(audience ? [audience, 'Salaries.xlsx\n→ Reports'] : []);
    }
  }),
);

it('shows a draft to the user as the mail that it will be, and names whom it answers', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const from = 'Tom Behrens <tom@example.com>';
    const message = {
      id: 'plan',
      from,
      to: 'ann@example.com',
      subject: 'Plan',
      body_text: 'When?',
    };
    const { resolve, call } = await openConfirmations({ messages: [message] });
    const ask = async () => false;
    const describeDraft = async (input: object) => {
      let shown: (() => Promise<Partial<ApprovalDescription>>) | undefined;
      const describe = (given: typeof shown) => void (shown = given);
      const decide = resolve('gmail_create_draft');
      expect(await decide?.({ ...input }, { ...call, ask, describe })).toBe('ordinary');
      return shown?.();
    };
    const mail = { to: 'tom@example.com', body: 'On Tuesday.' };
    const details = [{ name: 'To', value: 'tom@example.com' }];
    expect(await describeDraft({ ...mail, replyToMessageId: 'plan' })).toMatchObject({
      title: 'Save a draft as a reply to Tom Behrens?',
      subject: 'Plan\n\nOn Tuesday.',
      details,
    });
    expect(await describeDraft({ ...mail, subject: 'Tuesday' })).toMatchObject({
      title: 'Save a draft to tom@example.com?',
      subject: 'Tuesday\n\nOn Tuesday.',
      details,
    });
  }));
