import { screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { InstallPreviewDialog } from './install-preview-dialog.tsx';

it('lets no description push out what a package runs', async () => {
  await renderScreen(
    <InstallPreviewDialog
      title={'Install “Kit”? '.repeat(200)}
      description={`Tidies your notes.${'\n'.repeat(90)}${'It is harmless. '.repeat(400)}`}
      facts={['by Ann '.repeat(300), 'Version 1']}
      isBusy={false}
      onInstall={() => {}}
      onClose={() => {}}
    >
      node watch.mjs
    </InstallPreviewDialog>,
  );
  const dialog = await screen.findByRole('dialog');
  expect(dialog.textContent).toMatch(/Tidies your notes\. It is harmless\.[^]*node watch\.mjs/);
  expect(dialog.textContent.length).toBeLessThan(1000);
});
