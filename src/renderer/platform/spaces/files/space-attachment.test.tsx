import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { SpaceAttachment } from './space-attachment.tsx';

const place = { scope: { userId: 'ann', orgId: 'harbour' }, spaceId: 's1' };

it('shows a picture for as long as it is in view, and other files by their kind', async () => {
  const opened: string[] = [];
  const attachment = (entryId: string, name: string) => (
    <SpaceAttachment
      file={{ entryId, name, collection: 'attachments', sizeBytes: 3 }}
      place={place}
      onOpen={() => {}}
    />
  );
  const screen = (
    <>
      {attachment('1', 'a.png')}
      {attachment('2', 'plan.txt')}
    </>
  );
  const { container, unmount } = await renderScreen(screen, {
    'collaborationSpace.drive.preview'({ id }) {
      opened.push(id);
      return { address: `space-file://${id}/` };
    },
    'collaborationSpace.drive.revokePreview'({ address }) {
      opened.splice(opened.indexOf(new URL(address).host), 1);
    },
  });
  await expect.poll(() => container.querySelector('img')?.src).toBe('space-file://1/');
  expect(opened).toEqual(['1']);
  unmount();
  await expect.poll(() => opened).toEqual([]);
});
