import { expect, test } from 'vitest';
import { ToolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { getToolNames, ToolRegistry } from '#main/lib/mcp/gateway/tool-registry.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { registerAppleConfirmations } from './confirmations.ts';
import { APPLE_CONNECTORS_META } from './connector-meta.ts';
import { AppleCalendarMcpServer } from './servers/apple-calendar-server.ts';

test('asks before it deletes an event, and names the event', async () => {
  const registry = new ToolConfirmationRegistry();
  registerAppleConfirmations({ registry, t: createTranslator('en') });
  const { poolName: name, displayName } = APPLE_CONNECTORS_META.calendar;
  const log = { debug() {}, info() {}, warn() {}, error() {} };
  const server = new AppleCalendarMcpServer({ executeJxa: async () => '', log });
  const routes = new ToolRegistry([{ name, displayName, tools: server.listTools() }]).getAll();
  const asking = routes.filter((route) => registry.has(getToolNames(route)[0]));
  expect(asking.map(({ originalToolName }) => originalToolName)).toEqual(['delete_event']);
  const handler = registry.resolve(getToolNames(asking[0]!)[0])!;
  const input = { eventTitle: 'Dentist', eventDate: '2026-03-01' };
  const shown: unknown[] = [];
  const answer = await handler(input, {
    subChatId: 'one',
    toolUseId: 'one',
    signal: AbortSignal.timeout(1000),
    replaceInput: () => {},
    async ask({ surfaceDetails }) {
      shown.push(surfaceDetails);
      return false;
    },
  });
  expect(answer).toBe(false);
  expect(shown).toEqual([{ title: 'Delete this in Calendar?', subject: 'Dentist\n2026-03-01' }]);
});
