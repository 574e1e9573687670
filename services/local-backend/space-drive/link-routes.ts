import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { parseByteRange } from '#shared/files/byte-range.ts';
import type { Call, Route } from '../core/call.ts';
import type { SpaceService } from '../spaces/space-service.ts';
import { respond } from './drive-calls.ts';
import { DRIVE_LINKS_PATH, type DriveLinks } from './drive-links.ts';
import { DriveRefusal } from './drive-refusal.ts';
import { describeFile } from './file-kinds.ts';
import type { SpaceDrive } from './space-drive.ts';

/** Returns the routes that take and give the bytes of files. An address ends with the membership of whom it was made for. */
export function createLinkRoutes(
  drive: SpaceDrive,
  spaces: SpaceService,
  links: DriveLinks,
): Route[] {
  const path = `${DRIVE_LINKS_PATH}/:token`;
  const isMember = ({ space, identity }: { space: string; identity: string }): boolean =>
    spaces.store.findJoined(space, identity) !== undefined;
  return [
    {
      method: 'PUT',
      path,
      handle: (call) =>
        respond(async () => {
          const grant = links.read(call, 'drive-upload');
          if (!grant || !isMember(grant)) throw new DriveRefusal('not_found');
          const { space, upload, part } = grant;
          await drive.state.uploads.writePart(space, upload, part, call.body);
          return {};
        }),
    },
    {
      method: 'GET',
      path,
      handle: async (call) => {
        const grant = links.read(call, 'drive-download');
        const entry =
          grant && isMember(grant) ? drive.state.entries.find(grant.space, grant.entry) : undefined;
        // Since the address was made, the file may have got a new version.
        if (!grant || entry?.blob !== grant.blob) {
          return respond(() => {
            throw new DriveRefusal('not_found');
          });
        }
        await send(drive.state.blobs.pathOf(grant.blob), entry.path, call);
        return undefined;
      },
    },
  ];
}

/** Sends the file, or the part that a player has asked for. Nothing in it may run on the API's origin. */
async function send(file: string, name: string, { headers, response }: Call): Promise<void> {
  const { size } = await stat(file);
  const range = parseByteRange(headers.range ?? null, size);
  if (range === 'unsatisfiable') {
    response.writeHead(416, { 'content-range': `bytes */${size}` }).end();
    return;
  }
  response.writeHead(range ? 206 : 200, {
    'content-type': describeFile(name).mimeType,
    'content-length': range ? range.end - range.start + 1 : size,
    ...(range && { 'content-range': `bytes ${range.start}-${range.end}/${size}` }),
    'accept-ranges': 'bytes',
    'content-security-policy': "default-src 'none'; sandbox",
    'x-content-type-options': 'nosniff',
    'cache-control': 'no-store',
  });
  await pipeline(createReadStream(file, range), response);
}
