// Prints the start screen for `index.html`: the main window as it is before any data has arrived, once per language.
import { createRoot } from 'react-dom/client';
import { builtinEnvironments } from 'vitest/runtime';
import { silentLogger } from '#shared/logger.ts';

const url = 'http://localhost/index.html';
await builtinEnvironments['happy-dom'].setup(globalThis, {
  happyDOM: { url, width: 1280, height: 800 },
});
Object.assign(globalThis, { BUILD_VALUE_OVERRIDES: '{}' });

// The page's modules need the document as soon as they load.
const { registerDefaultContributions } =
  await import('#renderer/features/default-contributions.ts');
const { Workbench } = await import('#renderer/features/frame/workbench.tsx');
const { PageSessionContext } = await import('#renderer/platform/identity/page-context.ts');
const { PageIdentityScope } = await import('#renderer/platform/identity/page-identity-scope.ts');
const { createPageSession } = await import('#renderer/platform/identity/page-session.ts');
const { applyChosenLanguage } = await import('#renderer/platform/locale/language.ts');
const { followTexts } = await import('#renderer/platform/locale/loaded-texts.ts');
const { createRpcClients } = await import('#renderer/platform/rpc/client.ts');
const { createQueryClient } = await import('#renderer/platform/rpc/query-client.ts');
const { createRpcApi } = await import('#renderer/platform/rpc/rpc-api.ts');
const { PageRoot } = await import('#renderer/bootstrap/page-root.tsx');

registerDefaultContributions();
// No call is ever answered.
const clients = createRpcClients({ post: () => {}, listen: () => () => {} });
const identity = new PageIdentityScope({
  readStatus: () =>
    Promise.resolve({
      authState: 'logged_in',
      loggedIn: true,
      userId: '',
      username: '',
      isBiz: false,
      orgName: undefined,
      localIdentity: {
        state: 'active',
        scope: { identityKey: '', identityVersion: 1, activationId: '' },
        validUntil: null,
      },
      pendingLoginUrl: undefined,
    }),
  onStatusChanged: () => () => {},
  log: silentLogger,
});
await identity.refresh();
const services = { identity, clients, openRpc: createRpcApi(clients.raw, '') };
const session = createPageSession(identity, clients);
const queryClient = createQueryClient({ log: silentLogger, showFailure: () => {} });

const findBox = (root: Element) => root.querySelector('main form textarea');

async function draw(language: 'en' | 'zh'): Promise<string> {
  applyChosenLanguage(language);
  await followTexts();
  const container = document.body.appendChild(document.createElement('div'));
  const root = createRoot(container);
  root.render(
    <PageRoot services={services} queryClient={queryClient}>
      <PageSessionContext value={session}>
        <Workbench />
      </PageSessionContext>
    </PageRoot>,
  );
  const deadline = Date.now() + 60_000;
  while (!findBox(container)) {
    if (Date.now() > deadline) throw new Error('The start screen has no message box');
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  const screen = container.cloneNode(true) as Element;
  root.unmount();
  container.remove();
  // Their animations would slow down the page's own code.
  for (const indicator of screen.querySelectorAll('[role=status]')) indicator.remove();
  enableOnlyTheBox(screen);
  return `<template id="start-screen-${language}">${screen.innerHTML}</template>`;
}

function enableOnlyTheBox(screen: Element): void {
  for (const element of screen.querySelectorAll('[id]')) element.removeAttribute('id');
  for (let part = findBox(screen)!; part !== screen; part = part.parentElement!) {
    for (const other of part.parentElement!.children) {
      if (other !== part) other.setAttribute('inert', '');
    }
  }
}

process.stdout.write((await draw('en')) + (await draw('zh')), () => process.exit());
