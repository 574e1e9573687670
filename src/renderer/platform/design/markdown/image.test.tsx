import { screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { eventually } from '#test/eventually.ts';
import { FileLinksContext } from './file-links.tsx';
import { MarkdownImage } from './image.tsx';

it('loads a picture again once it is drawn anew', async () => {
  let redraw = (): void => {};
  const redrawn = new Promise<void>((resolve) => (redraw = resolve));
  const links = {
    shortPath: () => undefined,
    show: () => {},
    pictureOf: (link: string) => ({ subChatId: 'sub', path: `/desk/${link}` }),
  };
  await renderScreen(
    <FileLinksContext value={links}>
      <MarkdownImage src="sales.png" alt="Sales" />
    </FileLinksContext>,
    {
      async *'files.watch'() {
        yield { state: 'ready', version: '1', size: 1, isOversizedPicture: false };
        await redrawn;
        yield { state: 'ready', version: '2', size: 1, isOversizedPicture: false };
      },
    },
  );
  const picture = await screen.findByRole<HTMLImageElement>('img', { name: 'Sales' });
  const { src } = picture;
  expect(src).toContain('/desk/sales.png');
  redraw();
  await eventually(() => picture.src).not.toBe(src);
});
