import { screen } from '@testing-library/react';
import { Provider } from 'jotai';
import { expect, it, onTestFinished, vi } from 'vitest';
import { Composer } from '#renderer/platform/composer/composer.tsx';
import type { OutgoingMessage } from '#renderer/platform/composer/message-parts.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { skillsContribution } from './contribution.ts';

it("writes a plugin's command from the slash menu into the message, which then starts with it", async () => {
  localStorage.clear();
  onTestFinished(contributionRegistry.register(skillsContribution));
  const send = vi.fn<(message: OutgoingMessage) => Promise<void>>(async () => {});
  const command = { name: 'follow-up', pluginCommandRouteName: 'kit:follow-up' };
  const { user } = await renderScreen(
    <Provider>
      <Composer
        conversation="commands"
        placeholder=""
        onSend={send}
        onUpload={() => new Promise(() => {})}
      />
    </Provider>,
    {
      'skills.list': () => [],
      'plugins.listPluginCommands': () => [{ ...command, description: 'Writes a follow-up' }],
    },
  );
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  await user.type(box, '/follow');
  await screen.findByRole('option', { name: /kit:follow-up.*Writes a follow-up/ });
  await user.keyboard('{Enter}Ann{Enter}');
  expect(send.mock.calls[0]?.[0].prompt).toBe('/kit:follow-up Ann');
});
