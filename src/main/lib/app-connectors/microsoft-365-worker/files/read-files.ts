import type { DriveItem, Permission } from '@microsoft/microsoft-graph-types';
import { lookup } from 'mime-types';
import * as z from 'zod';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { decodeText } from '#shared/decode-text.ts';
import type { GraphClient } from '../graph/graph-client.ts';
import { readGraphError } from '../graph/graph-error.ts';
import { quote } from '../graph/graph-path.ts';
import { field, formatSize, lines, sliceText } from '../tools/text.ts';
import { formatTime } from '../tools/time.ts';
import { formatPage, limitInput, pageInput, rooted } from '../tools/tool.ts';
import { saveDownload } from './download-destination.ts';
import { itemHint, resolveItem, toItemReference } from './drive-paths.ts';

const itemFields =
  'id,name,size,file,folder,lastModifiedDateTime,lastModifiedBy,parentReference,remoteItem,webUrl';
const maxTextBytes = 10 * 1024 ** 2;

export const itemInput = z.string().describe(itemHint);

export const searchFiles = rooted({
  description: 'Find files and folders by name or content.',
  shape: { text: z.string().min(1), limit: limitInput(20), page: pageInput },
  run: async ({ text, limit, page }, call, root) => {
    const path = `${root}/root/search(q=${encodeURIComponent(quote(text))})`;
    const found = page
      ? await call.graph.getPage<DriveItem>(call.openPage(page))
      : await call.graph.getPage<DriveItem>(path, { $select: itemFields, $top: limit });
    return formatPage(call, found, formatItem, 'There is no such file.');
  },
});

export const listFiles = rooted({
  description: 'List the files and folders in a folder.',
  shape: {
    folder: z.string().default('/').describe(itemHint),
    sort: z.enum(['name', 'newest']).default('name'),
    limit: limitInput(50, 200),
    page: pageInput,
  },
  run: async ({ folder, sort, limit, page }, call, root) => {
    const found = page
      ? await call.graph.getPage<DriveItem>(call.openPage(page))
      : await call.graph.getPage<DriveItem>(`${resolveItem(folder, root)}/children`, {
          $orderby: sort === 'name' ? 'name' : 'lastModifiedDateTime desc',
          $select: itemFields,
          $top: limit,
        });
    return formatPage(call, found, formatItem, 'The folder is empty.');
  },
});

export const getFile = rooted({
  description: "Show a file's or folder's size, place, last change and link.",
  shape: { item: itemInput },
  run: async ({ item }, { graph }, root) => {
    const found = await graph.get<DriveItem>(resolveItem(item, root));
    // A path reads "/drives/<id>/root:/Reports".
    const place = found.parentReference?.path?.split('root:')[1];
    return lines(
      formatItem(found),
      field('Folder', place === undefined ? undefined : decodeURIComponent(place) || '/'),
      field('Created', formatTime(found.createdDateTime)),
      field('Link', found.webUrl),
    );
  },
});

export const readTextFile = rooted({
  description:
    'Read a text file, such as .txt, .md, .csv or .json. Download other files and open them with the tools for their format.',
  shape: { item: itemInput, offset: z.int().min(0).optional() },
  run: async ({ item, offset }, { graph }, root) => {
    const found = await graph.get<DriveItem>(resolveItem(item, root));
    if (!isText(found)) {
      throw new Error(`${found.name} is not a text file. Download it and open it there`);
    }
    if ((found.size ?? 0) > maxTextBytes) {
      throw new Error(`${found.name} is too long to read here. Download it instead`);
    }
    const content = await readBoundedBody(await openContent(graph, found), maxTextBytes);
    return sliceText(await decodeText(content), offset);
  },
});

export const downloadFile = rooted({
  description: "Save a file on this computer, in the user's downloads unless you name a place.",
  shape: {
    item: itemInput,
    local_path: z.string().optional().describe('Absolute path of the new file'),
    output_dir: z.string().optional().describe('Absolute path of a folder, instead of local_path'),
    if_exists: z.enum(['rename', 'replace', 'fail']).default('rename'),
  },
  run: async (input, { graph, runtime }, root) => {
    const found = await graph.get<DriveItem>(resolveItem(input.item, root));
    if (found.folder) throw new Error(`${found.name} is a folder. Download its files one by one`);
    const request = {
      localPath: input.local_path,
      outputDir: input.output_dir,
      conflictBehavior: input.if_exists,
      driveItemId: found.id ?? 'file',
    };
    const response = await openContent(graph, found);
    const file = await saveDownload(response, request, found, runtime.getDownloadsDir);
    return `Saved ${file} (${formatSize(found.size)})`;
  },
});

export const listAccess = rooted({
  description: 'List who can open a file or folder.',
  shape: { item: itemInput, page: pageInput },
  run: async ({ item, page }, call, root) => {
    const found = page
      ? await call.graph.getPage<Permission>(call.openPage(page))
      : await call.graph.getPage<Permission>(`${resolveItem(item, root)}/permissions`);
    return formatPage(call, found, formatPermission);
  },
});

/** Opens a file's content at the address that the service names for it, which needs no token. */
async function openContent(graph: GraphClient, item: DriveItem): Promise<Response> {
  const url = Reflect.get(item, '@microsoft.graph.downloadUrl') as string | undefined;
  if (!url) throw new Error(`${item.name} has no content that can be downloaded`);
  const response = await graph.sendWithoutToken(url, { isTransfer: true });
  if (!response.ok) throw await readGraphError(response);
  return graph.trackDownload(response);
}

export function formatItem(item: DriveItem): string {
  const { name, folder, size, lastModifiedDateTime: changed, lastModifiedBy: by } = item;
  const details = folder ? `${folder.childCount ?? 0} items` : formatSize(size);
  const author = by?.user?.displayName;
  return lines(
    `${name}${folder ? '/' : ''} (${details})`,
    `Changed ${formatTime(changed)}${author ? ` by ${author}` : ''}`,
    field('id', toItemReference(item)),
  );
}

export function formatPermission(permission: Permission): string {
  const { id, roles } = permission;
  return lines(`${nameGrantees(permission)} (${roles?.join(', ')})`, field('permission_id', id));
}

export function nameGrantees(permission: Permission): string {
  const { link, grantedToV2, grantedToIdentitiesV2, invitation } = permission;
  const people = [grantedToV2, ...(grantedToIdentitiesV2 ?? [])]
    .map((identity) => (identity?.user ?? identity?.group ?? identity?.siteUser)?.displayName)
    .filter(Boolean);
  return link
    ? `Link for ${link.scope === 'anonymous' ? 'anybody' : link.scope}: ${link.webUrl}`
    : people.join(', ') || invitation?.email || 'Somebody';
}

function isText({ name, file }: DriveItem): boolean {
  const type = file?.mimeType?.startsWith('text/') ? file.mimeType : lookup(name ?? '');
  return Boolean(type && /^text\/|json|xml$|yaml|javascript|sql/.test(type)) || isSource(name);
}

function isSource(name: string | null | undefined): boolean {
  return /\.(?:log|ini|conf|md|ts|py)$/i.test(name ?? '');
}
