// Sends messages to a personal assistant and prints the id of each accepted one. The test kills this process.
import { randomUUID } from 'node:crypto';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { type AssistantProfile, PERSONAL_ASSISTANT_PATH } from '#shared/spaces/assistant.ts';
import { spaceConversationPath } from '#shared/spaces/conversation.ts';
import { ScriptedRunner } from '../../sessions/test-runner.ts';
import { startTestBackend } from '../../test-backend.ts';

const [, , folder = ''] = process.argv;
const backend = await startTestBackend({ folder, taskRunner: new ScriptedRunner() });
const authorization = `Bearer ${backend.signIn().accessToken}`;
const post = async (path: string, body: object): Promise<unknown> => {
  const headers = { authorization, 'idempotency-key': 'once' };
  const init = { method: 'POST', headers, body: JSON.stringify(body) };
  return (await backend.fetch(serviceOrigins.api + path, init)).json();
};
const profile = await post(PERSONAL_ASSISTANT_PATH, { name: 'Ada', user_title: '' });
const { space_id: spaceId } = (profile as AssistantProfile).assistant!;
for (;;) {
  const commandId = randomUUID();
  const message = { text: commandId, files: [], replyTo: null, isForAssistant: true };
  await post(`${spaceConversationPath(spaceId)}/commands`, { kind: 'send', commandId, ...message });
  console.log(commandId);
}
