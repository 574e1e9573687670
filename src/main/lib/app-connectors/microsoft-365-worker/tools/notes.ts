import type { Notebook, OnenotePage, OnenoteSection } from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import { htmlToText } from '#platform/reader-process/html-text.ts';
import type { CallDescription } from '#shared/app-connectors/worker-protocol.ts';
import { escapeHtml } from '#shared/escape-html.ts';
import type { GraphClient } from '../graph/graph-client.ts';
import { graphPath, quote } from '../graph/graph-path.ts';
import { listLoadedSites } from './loaded-sites.ts';
import { field, lines, sliceText, textToHtml } from './text.ts';
import { formatTime } from './time.ts';
import { createTool, formatPage, limitInput, pageInput } from './tool.ts';

const textInput = {
  text: z.string(),
  is_html: z.boolean().default(false).describe('The text is HTML rather than plain text'),
};

export const noteTools = [
  createTool('ms_notes_list_notebooks', {
    description: 'List the OneNote notebooks with their sections.',
    shape: { page: pageInput },
    run: async ({ page }, call) => {
      const found = page
        ? await call.graph.getPage<Notebook>(call.openPage(page))
        : await call.graph.getPage<Notebook>('/me/onenote/notebooks', {
            $select: 'id,displayName,isShared',
            $expand: 'sections($select=id,displayName)',
            $top: 20,
          });
      return formatPage(call, found, ({ displayName, isShared, sections }) =>
        lines(`${displayName}${isShared ? ' [shared]' : ''}`, formatSections(sections)),
      );
    },
  }),

  createTool('ms_notes_list_pages', {
    description: 'List the latest OneNote pages, of all notebooks or of one section.',
    shape: {
      section_id: z.string().optional(),
      title: z.string().optional().describe('Only pages with these words in their title'),
      limit: limitInput(20),
      page: pageInput,
    },
    run: async ({ section_id: section, title, limit, page }, call) => {
      const path = section ? graphPath`/me/onenote/sections/${section}/pages` : '/me/onenote/pages';
      const found = page
        ? await call.graph.getPage<OnenotePage>(call.openPage(page))
        : await call.graph.getPage<OnenotePage>(path, {
            $filter: title && `contains(tolower(title),${quote(title.toLowerCase())})`,
            $orderby: 'lastModifiedDateTime desc',
            $select: 'id,title,lastModifiedDateTime',
            $top: limit,
          });
      return formatPage(call, found, ({ id, title: name, lastModifiedDateTime: changed }) =>
        lines(name || '(no title)', field('Changed', formatTime(changed)), field('id', id)),
      );
    },
  }),

  createTool('ms_notes_read_page', {
    description: 'Read the text of a OneNote page.',
    shape: { page_id: z.string(), offset: z.int().min(0).optional() },
    run: async ({ page_id: id, offset }, { graph }) => {
      const response = await graph.send(graphPath`/me/onenote/pages/${id}/content`);
      return sliceText(await htmlToText(await response.text(), 'about:blank'), offset);
    },
  }),

  createTool('ms_notes_create_page', {
    description: 'Create a OneNote page.',
    shape: {
      title: z.string().min(1),
      ...textInput,
      section_id: z.string().optional().describe("Otherwise the user's usual section"),
    },
    run: async ({ title, text, is_html: isHtml, section_id: section }, { graph }) => {
      const path = section ? graphPath`/me/onenote/sections/${section}/pages` : '/me/onenote/pages';
      const body = isHtml ? text : `<p>${textToHtml(text)}</p>`;
      const response = await graph.send(path, {
        method: 'POST',
        headers: { 'Content-Type': 'text/html; charset=utf-8' },
        body: `<!DOCTYPE html><html><head><meta charset="utf-8"><title>${escapeHtml(title)}</title></head><body>${body}</body></html>`,
      });
      const { id, links } = (await response.json()) as OnenotePage;
      return lines(
        'The page was created.',
        field('id', id),
        field('Link', links?.oneNoteWebUrl?.href),
      );
    },
    describe: async ({ title, section_id: section, ...note }, { graph }) => {
      const notebook = section
        ? await readNotebook(graph, graphPath`/me/onenote/sections/${section}`)
        : await findUsualNotebook(graph);
      return { ...describeNote(notebook, note), titles: [title] };
    },
  }),

  createTool('ms_notes_append_to_page', {
    description: 'Add text at the end of a OneNote page.',
    shape: { page_id: z.string(), ...textInput },
    run: async ({ page_id: id, text, is_html: isHtml }, { graph }) => {
      const content = isHtml ? text : `<p>${textToHtml(text)}</p>`;
      await graph.patch(graphPath`/me/onenote/pages/${id}/content`, [
        { target: 'body', action: 'append', position: 'after', content },
      ]);
      return 'The text was added.';
    },
    describe: async ({ page_id: id, ...note }, { graph }) =>
      describeNote(await readNotebook(graph, graphPath`/me/onenote/pages/${id}`), note),
  }),

  createTool('ms_notes_delete_page', {
    description: 'Delete a OneNote page.',
    shape: { page_id: z.string() },
    run: async ({ page_id: id }, { graph }) => {
      await graph.delete(graphPath`/me/onenote/pages/${id}`);
      return 'The page was deleted.';
    },
    describe: async ({ page_id: id }, { graph }) => {
      const page = await graph.get<OnenotePage>(graphPath`/me/onenote/pages/${id}`);
      return { titles: [page.title ?? ''] };
    },
  }),
];

function describeNote(
  notebook: Notebook | null | undefined,
  { text, is_html: isHtml }: { text: string; is_html: boolean },
): CallDescription {
  const { id, displayName, isShared } = notebook ?? {};
  const readers = [
    ...(isShared ? [`Everybody with the notebook “${displayName}”`] : []),
    ...(isHtml ? listLoadedSites(text) : []),
  ];
  const isKnown = typeof isShared === 'boolean';
  return { ...(isKnown && { readers }), place: id, content: text };
}

async function readNotebook(graph: GraphClient, place: string) {
  const { parentNotebook } = await graph.get<OnenotePage>(place, {
    $expand: 'parentNotebook($select=id,displayName,isShared)',
  });
  return parentNotebook;
}

async function findUsualNotebook(graph: GraphClient): Promise<Notebook | undefined> {
  const notebooks = await graph.getAll<Notebook>('/me/onenote/notebooks', {
    $select: 'id,displayName,isShared,isDefault',
  });
  return notebooks.find(({ isDefault }) => isDefault);
}

function formatSections(sections: OnenoteSection[] | null | undefined): string {
  return (sections ?? []).map(({ displayName, id }) => `- ${displayName} (id: ${id})`).join('\n');
}
