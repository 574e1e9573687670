import { useEffect, useState } from 'react';
import { AttachmentChip } from '#renderer/platform/composer/attachment-chip.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { SpaceMessage } from '#shared/spaces/conversation.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';

interface SpaceAttachmentProps {
  file: SpaceMessage['files'][number];
  place: Pick<SpaceDriveContext, 'scope' | 'spaceId'>;
  onOpen: () => void;
}

const pictures = /\.(?:avif|gif|jpe?g|png|webp)$/i;

/** Shows a file that came with a message to a space. */
export function SpaceAttachment({ file, place, onOpen }: SpaceAttachmentProps) {
  const { entryId: id, name, sizeBytes: size } = file;
  const attachment = { id, name, size, mediaType: '', path: name };
  const picture = usePicture(file, place);
  return <AttachmentChip attachment={attachment} picture={picture} onOpen={onOpen} />;
}

/** Returns the address of a picture until the component goes away. */
function usePicture(
  { entryId: id, name, collection }: SpaceAttachmentProps['file'],
  { scope: { userId, orgId }, spaceId }: SpaceAttachmentProps['place'],
): string | undefined {
  const rpc = useRpc();
  const [address, setAddress] = useState<string>();
  useEffect(() => {
    if (!pictures.test(name)) return undefined;
    const context = { scope: { userId, orgId }, spaceId, collection };
    const { preview, revokePreview } = rpc.collaborationSpace.drive;
    // A picture that has been deleted since is shown as a file, like any other.
    const opened = preview.mutate({ context, id }).then(
      (found) => found.address,
      () => undefined,
    );
    let isShown = true;
    void opened.then((found) => {
      if (isShown) setAddress(found);
    });
    return () => {
      isShown = false;
      setAddress(undefined);
      void opened.then(async (found) => {
        if (found) await revokePreview.mutate({ context, address: found }).catch(() => {});
      });
    };
  }, [rpc, userId, orgId, spaceId, collection, id, name]);
  return address && (window.shell?.toPageAddress(address) ?? address);
}
