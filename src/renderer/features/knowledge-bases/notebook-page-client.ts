import * as z from 'zod';
import {
  type Notebook,
  notebookCardSchema,
  type NotebookRequest,
  notebookMemberSchema,
  notebookSchema,
  notebookSourceSchema,
  ownedNotebookPageSchema,
  sharedNotebookPageSchema,
  sourceContentSchema,
  sourcePageSchema,
  type UploadedFile,
  uploadConfigSchema,
} from '#shared/knowledge-bases/records.ts';
import type { SourceRegistration } from './uploads/presigned-upload.ts';

type Send = (request: NotebookRequest) => Promise<unknown>;

export interface Paging {
  page: number;
  pageSize: number;
}

interface UploadPlace {
  notebookId: string;
  /** The path of the file below an uploaded folder. */
  path?: string;
}

const cardsSchema = z.object({ cards: z.array(notebookCardSchema) });
const membersSchema = z.object({ members: z.array(notebookMemberSchema) });
const linkSchema = z.object({ url: z.url({ protocol: /^https?$/ }) });

export type NotebookPageClient = ReturnType<typeof createNotebookPageClient>;

/** Turns the operations of the screens into requests to the notebook service. */
export function createNotebookPageClient(send: Send) {
  const pathOf = (id: string, featured = false): string =>
    `/${featured ? 'featured-notebooks' : 'notebooks'}/${encodeURIComponent(id)}`;
  const get = async <Answer>(
    schema: z.ZodType<Answer>,
    url: string,
    params?: NotebookRequest['params'],
  ): Promise<Answer> => schema.parse(await send({ method: 'GET', url, params }));
  const sourcePath = (notebookId: string, sourceId: string, featured = false): string =>
    `${pathOf(notebookId, featured)}/sources/${encodeURIComponent(sourceId)}`;
  return {
    listNotebooks: (paging: Paging) => get(ownedNotebookPageSchema, '/notebooks', { ...paging }),
    listSharedNotebooks: (paging: Paging) =>
      get(sharedNotebookPageSchema, '/shared-notebooks', { ...paging }),
    listFeaturedNotebooks: (paging: Paging) =>
      get(ownedNotebookPageSchema, '/featured-notebooks', { ...paging }),
    getNotebook: (id: string) => get(notebookSchema, pathOf(id)),
    getFeaturedNotebook: (id: string) => get(notebookSchema, pathOf(id, true)),
    createNotebook: async (title: string): Promise<Notebook> =>
      notebookSchema.parse(await send({ method: 'POST', url: '/notebooks', params: { title } })),
    renameNotebook: (id: string, title: string) =>
      send({ method: 'PATCH', url: pathOf(id), params: { title } }),
    deleteNotebook: (id: string) => send({ method: 'DELETE', url: pathOf(id) }),

    listSources: (notebookId: string, paging: Paging, featured?: boolean) =>
      get(sourcePageSchema, `${pathOf(notebookId, featured)}/sources`, { ...paging }),
    getSource: (notebookId: string, sourceId: string) =>
      get(notebookSourceSchema, sourcePath(notebookId, sourceId)),
    getSourceContent: (notebookId: string, sourceId: string, featured?: boolean) =>
      get(sourceContentSchema, `${sourcePath(notebookId, sourceId, featured)}/content`),
    /** Returns an address of the original file that expires soon. */
    getSourceLink: (notebookId: string, sourceId: string, featured?: boolean) =>
      get(linkSchema, `${sourcePath(notebookId, sourceId, featured)}/download`),
    retrySource: (notebookId: string, sourceId: string) =>
      send({ method: 'POST', url: `${sourcePath(notebookId, sourceId)}/retry` }),
    deleteSources: (notebookId: string, ids: readonly string[]) =>
      send({ method: 'POST', url: `${pathOf(notebookId)}/delete-sources`, params: { ids } }),
    addLink: (notebookId: string, url: string) =>
      send({ method: 'POST', url: `${pathOf(notebookId)}/links`, params: { url } }),

    listCards: async (notebookId: string) =>
      (await get(cardsSchema, `${pathOf(notebookId)}/cards`)).cards,
    addCard: (notebookId: string, card: { title: string; text: string }) =>
      send({ method: 'POST', url: `${pathOf(notebookId)}/cards`, params: card }),
    changeCard: (notebookId: string, cardId: string, card: { title: string; text: string }) =>
      send({
        method: 'PATCH',
        url: `${pathOf(notebookId)}/cards/${encodeURIComponent(cardId)}`,
        params: card,
      }),

    listMembers: async (notebookId: string) =>
      (await get(membersSchema, `${pathOf(notebookId)}/members`)).members,
    addMember: (notebookId: string, email: string, role: 'editor' | 'viewer') =>
      send({ method: 'POST', url: `${pathOf(notebookId)}/members`, params: { email, role } }),
    removeMember: (notebookId: string, userId: string) =>
      send({
        method: 'DELETE',
        url: `${pathOf(notebookId)}/members/${encodeURIComponent(userId)}`,
      }),

    getUploadConfig: () => get(uploadConfigSchema, '/upload-config'),
    uploadFile: ({ notebookId, path }: UploadPlace, file: UploadedFile) =>
      send({
        method: 'POST',
        url: `${pathOf(notebookId)}/sources`,
        params: { file, path },
        formData: true,
      }),
    createPresignedUpload: (
      notebookId: string,
      file: { filename: string; mimeType: string; size: number },
    ) => send({ method: 'POST', url: `${pathOf(notebookId)}/presigned-uploads`, params: file }),
    registerSource: (notebookId: string, source: SourceRegistration) =>
      send({
        method: 'POST',
        url: `${pathOf(notebookId)}/registered-sources`,
        params: { ...source },
      }),
  };
}
