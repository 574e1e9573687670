import { expect, onTestFinished, test, vi } from 'vitest';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { dispatchNuvikworkCapability, initializeNuvikworkClient } from './page-capabilities.ts';

interface Client {
  openLinkInSidebar: (url: string) => Promise<void>;
}

test('the window opens links beside its open conversation', async () => {
  const open = vi.fn<(url: string) => void>();
  onTestFinished(commandRegistry.register(RENDERER_COMMANDS.SITE_OPEN, open));
  const target: { nuvikwork?: Client } = {};
  let subChatId: string | undefined = 'chat';
  initializeNuvikworkClient(target, () => subChatId);
  const client = target.nuvikwork!;
  await client.openLinkInSidebar(' https://a.example/x ');
  expect(open).toHaveBeenCalledExactlyOnceWith('https://a.example/x');
  expect(() => client.openLinkInSidebar(' ')).toThrow('Sidebar link URL is required');
  subChatId = undefined;
  await expect(client.openLinkInSidebar('https://a.example/')).rejects.toThrow('active session');
});

test.each<[string, unknown, string]>([
  ['toString', [], 'Unknown nuvikwork capability'],
  ['openLinkInSidebar', 'https://a.example/', 'Invalid nuvikwork arguments'],
  ['openLinkInSidebar', ['http://localhost:8080/'], 'Unsupported sidebar link URL'],
  ['openLinkInSidebar', ['https://a.example/'], 'inactive or hidden'],
])('a call of %s with %j is refused', async (name, values, message) => {
  const call = dispatchNuvikworkCapability(name, values, 'chat', () => false);
  await expect(call).rejects.toThrow(message);
});
