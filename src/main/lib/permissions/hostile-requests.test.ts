import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { registerAppleConfirmations } from '#main/lib/app-connectors/apple/confirmations.ts';
import { describeAccess } from '#main/lib/host-tools/sandbox/access/describe-access.ts';
import { getApplePoolName } from '#shared/app-connectors/apple.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { listNotes, showApproval } from '#shared/chat-session/show-approval.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { builtinToolPrefix, safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import { openTestDatabase } from '#test/database.ts';
import { hostileTexts } from '#test/hostile-approvals.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { describeApproval } from './approval-description.ts';
import { ToolConfirmationRegistry } from './interactions/tool-confirmation-registry.ts';
import { taskMessageToolName } from './task-message.ts';
import { readToolAction } from './tool-action.ts';

const t = createTranslator('en');

async function describeCall(
  toolName: string,
  input: Record<string, unknown>,
): Promise<ApprovalDescription> {
  const cwd = temporaryDirectory();
  writeFileSync(path.join(cwd, 'old.txt'), 'one\ntwo\n');
  const action = await readToolAction({ toolName, input, cwd, directory: cwd });
  return describeApproval('en', { action, input, taskDirectory: cwd });
}

async function describeDeletedEvent(eventTitle: string): Promise<ApprovalDescription> {
  const registry = new ToolConfirmationRegistry();
  registerAppleConfirmations({ registry, t });
  let shown: ApprovalDescription | undefined;
  await registry.resolve(`${builtinToolPrefix}${getApplePoolName('calendar')}__delete_event`)!(
    { eventTitle },
    {
      subChatId: 'sub',
      toolUseId: 'call',
      signal: new AbortController().signal,
      replaceInput: () => {},
      async ask({ surfaceDetails }) {
        shown = surfaceDetails;
        return false;
      },
    },
  );
  return shown!;
}

const access = { requestId: 'r', sessionId: 's', executionId: 'e', objectType: 'file' } as const;

/** Every kind of request, with a text of the agent's in it. */
const requests: [string, (text: string) => ApprovalDescription | Promise<ApprovalDescription>][] = [
  ['a command', (command) => describeCall('Bash', { command })],
  ['a new file', (content) => describeCall('Write', { file_path: 'new.txt', content })],
  ['a replaced file', (content) => describeCall('Write', { file_path: 'old.txt', content })],
  [
    'a changed file',
    (text) => describeCall('Edit', { file_path: 'old.txt', old_string: 'one', new_string: text }),
  ],
  [
    'a file elsewhere',
    (name) =>
      describeApproval('en', {
        action: { kind: 'file-read', path: `/srv/${name}`, folder: '/srv', isHidden: false },
        input: {},
        taskDirectory: '/tmp',
      }),
  ],
  ['a deletion', (name) => describeCall(builtinToolPrefix + safeDeleteToolName, { paths: [name] })],
  ['a web page', (text) => describeCall('WebFetch', { url: `https://a.example/?${text}` })],
  ["a connector's tool", (text) => describeCall('mcp__mail__send', { to: ['ann'], text })],
  [
    'a message to another task',
    (message) => describeCall(builtinToolPrefix + taskMessageToolName, { message }),
  ],
  ['a deleted event', describeDeletedEvent],
  [
    'a protected place',
    (name) =>
      describeAccess(
        { ...access, operation: 'read', path: `/home/ann/${name}` },
        { isOrdinary: true, isReusable: false },
        t,
      ),
  ],
];

describe.each(requests)('the request about %s', (_kind, describeRequest) => {
  test.each(hostileTexts)('shows what matters in spite of %s', (_name, text, decisive) =>
    runWithTestIdentity(async () => {
      openTestDatabase();
      const shown = showApproval(await describeRequest(text), t);
      const lines = `${shown.subject}\n${listNotes(shown, t)}`;
      expect(lines).toContain(decisive);
      expect(lines.split('\n').length).toBeLessThan(20);
      expect(lines).not.toMatch(/[^\S\n]{40}|[\u202A-\u202E\u{E0000}-\u{E007F}]|\p{M}{9}/u);
      expect(shown.title.length).toBeLessThan(310);
    }),
  );
});
