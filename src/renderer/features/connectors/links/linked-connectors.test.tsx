import { act, screen } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import type { LinkedConnector } from '#shared/desktop-api.ts';
import { LinkedConnectors } from './linked-connectors.tsx';

it('adds the connector of a link only once the user has seen what it runs and agreed', async () => {
  const links = new Emitter<LinkedConnector>();
  vi.stubGlobal('desktopApi', { onDeeplinkMcpAdd: links.on });
  onTestFinished(() => void vi.unstubAllGlobals());
  const entry = {
    command: 'npx',
    args: ['a tool'],
    env: { NODE_OPTIONS: '--require=./x', A: '\u202Ex' },
  };
  const added: unknown[] = [];
  const { user } = await renderScreen(<LinkedConnectors />, {
    'mcp.inspectMcpDeeplink': () => ({ config: entry, isChange: false }),
    'mcp.confirmMcpDeeplink'(request) {
      added.push(request);
      return { success: true, importedCount: 1 };
    },
  });
  act(() => {
    links.emit({ name: 'crm', entry });
    links.emit({ name: 'other', entry: { url: 'https://other.example' } });
  });
  await screen.findByText("npx 'a tool'");
  screen.getByText('Variable NODE_OPTIONS');
  screen.getByText('--require=./x');
  screen.getByText(String.raw`\u{202e}x`);
  expect(added).toEqual([]);
  await user.click(screen.getByRole('button', { name: 'Add' }));
  await expect.poll(() => screen.queryByRole('dialog')).toBeNull();
  expect(added).toEqual([{ serverName: 'crm', entry, isChange: false }]);
});
