import { screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { CommandLineTool } from '#shared/cli-connectors/command-line-tool.ts';
import { CommandLineSection } from './command-line-section.tsx';

const tool: CommandLineTool = {
  id: 'wecom:cli',
  name: 'WeCom',
  commands: ['wecom-cli'],
  status: 'signed-out',
  actions: ['sign-in', 'disable', 'remove'],
};

async function show(shown: Partial<CommandLineTool>, run: (action: string) => void = () => {}) {
  const calls: string[] = [];
  const { user } = await renderScreen(<CommandLineSection tools={[{ ...tool, ...shown }]} />, {
    'cliConnectors.run': ({ action }) => {
      calls.push(action);
      return run(action);
    },
  });
  return { user, calls };
}

it('says why a tool does not work, and what the user can do', async () => {
  const problem = 'The program is missing.';
  const { user, calls } = await show({ status: 'failed', problem, actions: ['install', 'remove'] });
  expect(screen.getByText(problem)).toBeDefined();
  await user.click(screen.getByRole('button', { name: 'Install again WeCom' }));
  await user.click(screen.getByRole('button', { name: 'More options for WeCom' }));
  await user.click(await screen.findByRole('menuitem', { name: 'Remove' }));
  expect(calls).toEqual(['install']);
  await user.click(await screen.findByRole('button', { name: 'Remove' }));
  await expect.poll(() => calls).toEqual(['install', 'remove']);
});

it('keeps saying why an installation has failed, until the next try', async () => {
  let isOffline = true;
  const { user } = await show({ status: 'not-installed', actions: ['install'] }, () => {
    if (isOffline) throw new Error('The tool could not be downloaded.');
  });
  await user.click(screen.getByRole('button', { name: 'Install WeCom' }));
  expect((await screen.findByRole('alert')).textContent).toBe('The tool could not be downloaded.');
  isOffline = false;
  await user.click(screen.getByRole('button', { name: 'Install WeCom' }));
  await expect.poll(() => screen.queryByRole('alert')).toBeNull();
});

it('says why a sign-in fails, and begins again', async () => {
  const { user, calls } = await show({}, () => {
    throw new Error('WeCom has sent no QR code.');
  });
  await user.click(screen.getByRole('button', { name: 'Sign in WeCom' }));
  expect((await screen.findByRole('alert')).textContent).toBe('WeCom has sent no QR code.');
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  await expect.poll(() => calls).toEqual(['sign-in', 'sign-in']);
});

it('shows the code to scan, and ends the sign-in when the user leaves', async () => {
  const qrCode = 'data:image/png;base64,AA==';
  const { user, calls } = await show({
    status: 'signing-in',
    signIn: { qrCode },
    actions: ['cancel-sign-in'],
  });
  await user.click(screen.getByRole('button', { name: 'Sign in WeCom' }));
  const code = await screen.findByRole('img', { name: 'QR code for signing in to WeCom' });
  expect(code.getAttribute('src')).toBe(qrCode);
  await user.click(screen.getByRole('button', { name: 'Cancel' }));
  await expect.poll(() => calls).toEqual(['cancel-sign-in']);
});

it('asks for one more permission while the account goes on working', async () => {
  const signIn = { url: 'https://lark.example/allow' };
  const actions = ['cancel-sign-in', 'sign-out', 'disable', 'remove'] as const;
  const { user, calls } = await show({ status: 'ready', signIn, actions });
  expect(screen.getByRole('switch', { name: 'WeCom' }).getAttribute('aria-checked')).toBe('true');
  await user.click(screen.getByRole('button', { name: 'Sign in WeCom' }));
  expect(await screen.findByRole('button', { name: /open/i })).toBeDefined();
  expect(calls).toEqual([]);
});
