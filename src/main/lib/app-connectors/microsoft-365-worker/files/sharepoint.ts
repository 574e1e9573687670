import type { Drive, FieldValueSet, List, ListItem, Site } from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import { graphPath } from '../graph/graph-path.ts';
import { field, lines } from '../tools/text.ts';
import {
  createRootedTool,
  createTool,
  formatPage,
  limitInput,
  type Microsoft365Tool,
  pageInput,
} from '../tools/tool.ts';
import { createFolder, deleteFile, uploadFile } from './change-files.ts';
import { ownDrive } from './file-tools.ts';
import { downloadFile, listFiles, readTextFile, searchFiles } from './read-files.ts';

const library = {
  shape: { library_id: z.string().describe("Id of one of the site's libraries") },
  toRoot: ({ library_id: id }: { library_id: string }) => graphPath`/drives/${id}`,
};

/** The ids of files name their library themselves. */
const anyLibrary = {
  shape: { library_id: library.shape.library_id.optional() },
  toRoot: ({ library_id: id }: { library_id?: string }) =>
    id ? library.toRoot({ library_id: id }) : ownDrive.toRoot(),
};

const siteInput = z.string().describe('Id of a site');

export const sharePointTools: Microsoft365Tool[] = [
  createTool('ms_sharepoint_find_sites', {
    description: 'Find SharePoint sites by name, or list those that the user follows.',
    shape: { text: z.string().optional(), page: pageInput },
    run: async ({ text, page }, call) => {
      const found = page
        ? await call.graph.getPage<Site>(call.openPage(page))
        : text
          ? await call.graph.getPage<Site>('/sites', { search: text })
          : await call.graph.getPage<Site>('/me/followedSites');
      const format = ({ displayName, description, webUrl, id }: Site): string =>
        lines(displayName, description, webUrl, field('id', id));
      return formatPage(call, found, format, 'There is no such site.');
    },
  }),

  createTool('ms_sharepoint_list_libraries', {
    description: 'List the document libraries of a site.',
    shape: { site_id: siteInput, page: pageInput },
    run: async ({ site_id: id, page }, call) => {
      const found = page
        ? await call.graph.getPage<Drive>(call.openPage(page))
        : await call.graph.getPage<Drive>(graphPath`/sites/${id}/drives`);
      return formatPage(call, found, ({ name, webUrl, id: libraryId }) =>
        lines(name, webUrl, field('library_id', libraryId)),
      );
    },
  }),

  createRootedTool('ms_sharepoint_search_files', searchFiles, library),
  createRootedTool('ms_sharepoint_list_files', listFiles, library),
  createRootedTool('ms_sharepoint_read_file', readTextFile, anyLibrary),
  createRootedTool('ms_sharepoint_download_file', downloadFile, anyLibrary),
  createRootedTool('ms_sharepoint_upload_file', uploadFile, library),
  createRootedTool('ms_sharepoint_create_folder', createFolder, library),
  createRootedTool('ms_sharepoint_delete_file', deleteFile, anyLibrary),

  createTool('ms_sharepoint_list_lists', {
    description: 'List the lists of a site.',
    shape: { site_id: siteInput, page: pageInput },
    run: async ({ site_id: id, page }, call) => {
      const found = page
        ? await call.graph.getPage<List>(call.openPage(page))
        : await call.graph.getPage<List>(graphPath`/sites/${id}/lists`);
      return formatPage(call, found, ({ displayName, description, id: listId }) =>
        lines(displayName, description, field('list_id', listId)),
      );
    },
  }),

  createTool('ms_sharepoint_read_list', {
    description: 'Read the entries of a list with their columns.',
    shape: { site_id: siteInput, list_id: z.string(), limit: limitInput(25), page: pageInput },
    run: async ({ site_id: site, list_id: list, limit, page }, call) => {
      const found = page
        ? await call.graph.getPage<ListItem>(call.openPage(page))
        : await call.graph.getPage<ListItem>(graphPath`/sites/${site}/lists/${list}/items`, {
            $expand: 'fields',
            $top: limit,
          });
      return formatPage(call, found, ({ fields }) => formatColumns(fields), 'The list is empty.');
    },
  }),
];

/** Leaves out the columns that SharePoint keeps for itself. */
function formatColumns(fields: FieldValueSet | null | undefined): string {
  const internal =
    /^(?:_|@odata|ContentType|Attachments|Edit$|LinkTitle|ItemChildCount|FolderChildCount|AppAuthor|AppEditor|.*LookupId$)/;
  return Object.entries(fields ?? {})
    .filter(([name]) => !internal.test(name))
    .map(([name, value]) => `${name}: ${typeof value === 'object' ? JSON.stringify(value) : value}`)
    .join('\n');
}
