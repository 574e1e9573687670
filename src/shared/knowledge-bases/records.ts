import * as z from 'zod';

/** The path of the notebook service below the API's origin. */
export const notebookServicePath = '/api/v1/notebook-service';

const optionalText = z.string().optional();
const count = z.number().optional();

export const notebookSchema = z.looseObject({
  id: z.string(),
  title: z.string().default(''),
  orgId: optionalText,
  sourceCount: count,
  /** What the signed-in user may do. Only owners manage members, rename and delete. */
  role: z.enum(['owner', 'editor', 'viewer']).default('viewer'),
  createdAt: optionalText,
  updatedAt: optionalText,
});
export type Notebook = z.infer<typeof notebookSchema>;

export const ownedNotebookPageSchema = z.looseObject({
  notebooks: z.array(notebookSchema).optional(),
  totalSize: count,
  total: count,
});
export type OwnedNotebookPage = z.infer<typeof ownedNotebookPageSchema>;

export const sharedNotebookPageSchema = z.looseObject({
  notebooks: z.array(z.looseObject({ notebook: notebookSchema.optional() })).optional(),
  totalSize: count,
});
export type SharedNotebookPage = z.infer<typeof sharedNotebookPageSchema>;

export const notebookSourceSchema = z.object({
  id: z.string(),
  title: z.string(),
  sourceType: z.string(),
  uri: optionalText,
  parentSourceId: optionalText,
  /** The path inside an uploaded folder. */
  path: optionalText,
  name: optionalText,
  isDir: z.boolean().default(false),
  hasChildren: z.boolean().default(false),
  childrenCount: z.number().default(0),
  status: z.enum(['processing', 'ready', 'failed']),
  /** Why the text could not be read: a `SourceFailure`, or the service's own words. */
  errorMessage: optionalText,
  originUrl: optionalText,
  createdAt: optionalText,
  updatedAt: optionalText,
  metadata: z.record(z.string(), z.unknown()).optional(),
});
export type NotebookSource = z.infer<typeof notebookSourceSchema>;

/** The reasons for which the local notebook service cannot read a source. Each has a text for the user. */
export type SourceFailure =
  | 'encrypted'
  | 'damaged'
  | 'too-large'
  | 'no-text'
  | 'unreachable'
  | 'unsupported';

const paginationSchema = z.object({
  currentPage: count,
  pageSize: count,
  totalSize: count,
});

export const sourcePageSchema = z.object({
  sources: z.array(notebookSourceSchema),
  pagination: paginationSchema,
});
export type SourcePage = z.infer<typeof sourcePageSchema>;

/** A note that a user keeps in a notebook. The agent searches it like a source. */
export const notebookCardSchema = z.object({
  id: z.string(),
  title: z.string(),
  text: z.string(),
  createdAt: optionalText,
});
export type NotebookCard = z.infer<typeof notebookCardSchema>;

export const notebookMemberSchema = z.object({
  userId: z.string(),
  name: z.string(),
  email: optionalText,
  role: z.enum(['owner', 'editor', 'viewer']),
});
export type NotebookMember = z.infer<typeof notebookMemberSchema>;

const uploadMethodSchema = z.enum(['multipart', 'presign']);

export const uploadConfigSchema = z.object({
  uploadMethods: z.array(
    z.object({ method: uploadMethodSchema, available: z.boolean(), maxSizeBytes: z.number() }),
  ),
  fileTypes: z.array(
    z.object({
      /** With a leading dot. */
      extensions: z.array(z.string()),
      mimeTypes: z.array(z.string()),
      uploadMethods: z.array(uploadMethodSchema),
      sourceType: z.string(),
    }),
  ),
});
export type UploadConfig = z.infer<typeof uploadConfigSchema>;

export const sectionSchema = z.object({
  /** The page of a PDF or the slide of a presentation, counted from 1. */
  page: count,
  /** The heading above the text, or the sheet of a workbook. */
  heading: optionalText,
  text: z.string(),
});
/** A part of a source's text. */
export type Section = z.infer<typeof sectionSchema>;

/** The text that the service has read from a source. */
export const sourceContentSchema = z.object({ sections: z.array(sectionSchema) });

/** A piece of a source that answers a query. */
export const passageSchema = sectionSchema.extend({
  sourceId: z.string(),
  sourceTitle: z.string(),
  /** Higher is better. Comparable only within one answer. */
  score: z.number(),
});
export type Passage = z.infer<typeof passageSchema>;

export const retrievalSchema = z.object({ passages: z.array(passageSchema) });
export type Retrieval = z.infer<typeof retrievalSchema>;

export const retrievalRequestSchema = z.object({
  query: z.string().min(1).max(2000),
  topK: z.int().min(1).max(50).default(8),
  maxResults: z.int().min(1).max(50).default(8),
});

/** A request to the notebook service, as pages send it through the main process. */
export const notebookRequestSchema = z.object({
  method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE']),
  /** A path below the service's base URL. */
  url: z.string().regex(/^(?:\/[\w~%-][\w.~%-]*)+$/),
  /** The query of a GET request, and the body of any other. */
  params: z.record(z.string(), z.unknown()).optional(),
  headers: z.record(z.string(), z.string()).optional(),
  /** Sends `params` as a multipart form. */
  formData: z.boolean().optional(),
  /** Failures with these HTTP statuses are expected, so they are logged at debug level only. */
  silentErrorCodes: z.array(z.union([z.string(), z.number()])).optional(),
});
export type NotebookRequest = z.infer<typeof notebookRequestSchema>;

/** A file in the `params` of a form request. */
export const uploadedFileSchema = z.object({
  name: z.string(),
  type: z.string(),
  bytes: z.instanceof(Uint8Array<ArrayBuffer>),
});
export type UploadedFile = z.infer<typeof uploadedFileSchema>;

/** A notebook as the main process caches it. */
export interface KnowledgeBase {
  id: string;
  title: string;
  autoSearch: boolean;
  source: 'owned' | 'shared';
}
