import { writeFileSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { FileOpenBindingService } from '#main/lib/files/opening/file-open-binding-service.ts';
import { FrameRoutes } from '#main/lib/mcp/apps/frame-routes.ts';
import { McpAppViews } from '#main/lib/mcp/apps/mcp-app-views.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';
import type { ChatRecord, SubChatRecord } from '#shared/chats/chat-records.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { sampleAppId, startTestHost, unpackSample } from '../../host/test/installed-sample.ts';
import { readSamplePackage } from '../../test/packages.ts';
import { AppFileTools } from './file-tools.ts';

const obstacle = await findConfinementObstacle();
const page = `ui://nkapp.${sampleAppId}/table.html`;
const conversation = { chatId: 'chat', subChatId: 'sub-chat' };
const text = { type: 'string' };
const countRows = {
  owner: { kind: 'main' },
  name: 'count_rows',
  displayName: { en: 'Count rows', zh: '统计行数' },
  description: 'Shows how long a table is',
  inputSchema: {
    type: 'object',
    properties: {
      file: {
        type: 'object',
        properties: { name: text, resourceUri: text },
        required: ['name', 'resourceUri'],
      },
    },
    required: ['file'],
  },
  visibility: ['app'],
  mcpApp: { resourceUri: page },
  _meta: {
    'nuvikwork/ui': { entrypoints: [{ type: 'file', extensions: ['csv'], maxFileBytes: 20 }] },
  },
};
const hidden = { ...countRows, name: 'hidden', visibility: ['model'] };

/** Installs an application without views, whose tool opens tables. */
async function installTool() {
  const { host, guards, runtime, service, scope: currentScope } = await startTestHost();
  const scope = currentScope!;
  const { 'manifest.json': manifest } = await readSamplePackage();
  const declared = JSON.parse(String(manifest)) as Record<string, unknown>;
  const { entrypoints: _page, presentation: _mode, ...rest } = declared;
  const app = await unpackSample('operation-1', {
    'manifest.json': JSON.stringify({ ...rest, capabilities: {}, ext: { mcpApps: true } }),
    'tool-catalog.json': JSON.stringify({ tools: [countRows, hidden] }),
    'dist/main.mjs': `export const tools = {
      count_rows({ file }, { meta }) {
        if (file.name === 'broken.csv') throw new Error('No table');
        return { name: file.name, size: meta['nuvikwork/resource'].sizeBytes };
      },
    };`,
    'ui/table.html': '<p>A table</p>',
  });
  await host.discoverInstalled(app);
  const routes = new FrameRoutes();
  const views = new McpAppViews({
    routes,
    appTools: service.appTools,
    pool: runtime.pool,
    listRecords: () => [],
    findSubChat: (id) => {
      if (id !== 'sub-chat') return null;
      const chat = { id: 'chat', worktreePath: temporaryDirectory() } as ChatRecord;
      const subChat = { id: 'sub-chat', chatId: 'chat', mode: 'agent' } as SubChatRecord;
      return { ...subChat, chat };
    },
    callAuthorizedTool: (...call) => runtime.callAuthorizedTool(...call),
  });
  const tools = new AppFileTools({
    findCandidate: host.fileViewers.findToolFileViewer,
    bindings: new FileOpenBindingService({ authorizeChatFile: (_source, file) => realpath(file) }),
    enabled: () => true,
    isWindowCurrent: () => true,
    source: () => ({ ...conversation, executionEnv: 'local' }),
    startCandidate: async () => ({ success: true }),
    getViews: () => views,
  });
  const folder = temporaryDirectory();
  const [viewer] = host.fileViewers.getCatalog().candidates;
  const open = (name: string, content: string, isCopy = false) => {
    const filePath = path.join(folder, name);
    writeFileSync(filePath, content);
    const inConversation = { ...conversation, executionEnv: 'local' } as const;
    const copy = {
      kind: 'artifact',
      resourceId: name,
      filePath,
      authorize: () => realpath(filePath),
      assertCurrent: () => undefined,
    } as const;
    const place = isCopy
      ? { chatId: artifactSpaceSessionId, subChatId: artifactSpaceSessionId, source: copy }
      : { ...conversation, source: inConversation };
    return tools.open(scope, 1, { ...place, viewerId: viewer!.id, filePath });
  };
  const read = async (routeId: string, uri: string) => {
    const { contents } = await views.readResource(scope, routeId, uri);
    const [{ text: html, blob = '' } = {}] = contents as { text?: string; blob?: string }[];
    return html ?? atob(blob);
  };
  return { app, host, guards, scope, views, open, read };
}

test.runIf(obstacle === undefined)(
  'a tool opens the file that the user has chosen, and its page reads no other',
  async () => {
    const { app, host, guards, views, open, read } = await installTool();
    expect(host.fileViewers.getCatalog().candidates).toMatchObject([
      { toolName: 'count_rows', title: 'Count rows', extensions: ['.csv'], uiResourceUri: page },
    ]);
    // Nobody is asked about a tool that they have just chosen.
    guards.setMode('request_approval');
    const rooms = await open('rooms.csv', 'room,seats');
    const prices = await open('prices.csv', 'room,price');
    expect(rooms.toolResult.structuredContent).toEqual({ name: 'rooms.csv', size: 10 });
    const uriOf = ({ toolInput }: typeof rooms) => {
      const { file } = toolInput as { file: { resourceUri: string } };
      return file.resourceUri;
    };
    expect(await read(rooms.routeId, page)).toBe('<p>A table</p>');
    expect(await read(rooms.routeId, uriOf(rooms))).toBe('room,seats');
    const notBound = { code: 'INVALID_BINDING' };
    await expect(read(rooms.routeId, uriOf(prices))).rejects.toMatchObject(notBound);

    views.release(rooms.routeId);
    await expect(read(rooms.routeId, uriOf(rooms))).rejects.toThrow('REVOKED');
    await expect(read(prices.routeId, uriOf(rooms))).rejects.toMatchObject(notBound);
    await host.discoverInstalled({ ...app, operationId: 'operation-2' });
    await expect(read(prices.routeId, uriOf(prices))).rejects.toMatchObject({ code: 'REVOKED' });
  },
);

test.runIf(obstacle === undefined)(
  'a tool opens the copy of a file from elsewhere, whose page can ask the user nothing',
  async () => {
    const { guards, scope, views, open, read } = await installTool();
    guards.setMode('request_approval');
    const { routeId, toolInput, toolResult } = await open('rooms.csv', 'room,seats', true);
    expect(toolResult.structuredContent).toEqual({ name: 'rooms.csv', size: 10 });
    const { file } = toolInput as { file: { resourceUri: string } };
    expect(await read(routeId, file.resourceUri)).toBe('room,seats');
    const again = { name: 'count_rows', arguments: toolInput };
    expect(await views.callTool(scope, routeId, again)).toMatchObject({ isError: true });
  },
);

test.runIf(obstacle === undefined)('says why a tool does not open a file', async () => {
  const { open } = await installTool();
  const refusals = [
    ['long.csv', 'x'.repeat(21), 'FILE_TOO_LARGE'],
    ['notes.txt', '', 'INVALID_REQUEST'],
    ['broken.csv', '', 'NOT_SUPPORTED'],
  ] as const;
  for (const [name, content, code] of refusals)
    await expect(open(name, content)).rejects.toMatchObject({ code });
});
