import * as z from 'zod';
import { CodedError } from '#shared/errors.ts';
import { isJsonSafeValue } from '#shared/messages/json-limits.ts';

/** The id of a cloud task's turn, call, question or file. File names follow the same rule. */
export const cloudIdSchema = z
  .string()
  .min(1)
  .max(512)
  .refine((id) => !/\p{Cc}/u.test(id));

export const cloudIdListSchema = z
  .array(cloudIdSchema)
  .max(200)
  .refine((ids) => new Set(ids).size === ids.length);

export const cloudQuestionsSchema = z
  .array(
    z.strictObject({
      question: z.string(),
      header: z.string(),
      options: z.array(z.strictObject({ label: z.string(), description: z.string() })),
      multiSelect: z.boolean(),
      allowCustomInput: z.boolean(),
    }),
  )
  .min(1);

/** Maps each question to its answer. */
export const cloudAnswersSchema = z.record(z.string(), z.union([z.string(), z.array(z.string())]));

export const cloudConfirmationSchema = z.strictObject({
  key: cloudIdSchema,
  confirmationId: cloudIdSchema,
  toolCallId: cloudIdSchema,
  /** Selects a special card where a plain approval would say too little. */
  presentation: z.enum(['default', 'pages-publish-access-control']),
  title: z.string(),
  /** The command, change or message that waits for approval. */
  description: z.string().optional(),
  /** What else there is to know, in lines. */
  notes: z.string().optional(),
  allowOptionId: cloudIdSchema,
  denyOptionId: cloudIdSchema,
});

export const cloudConfirmationStateSchema = z.enum([
  'pending',
  'submitting',
  'approved',
  'rejected',
  'cancelled',
  'resolved',
  'timed_out',
  'cooldown',
  'superseded',
  'undeliverable',
]);

export const pagePublicationSchema = z.strictObject({
  domain: z.string().min(1),
  url: z.url({ protocol: /^https$/ }),
  version: z.string().min(1),
});

export const widgetPresentationSchema = z.strictObject({
  title: z.string().min(1),
  html: z.string(),
  data: z.unknown().refine(isJsonSafeValue).optional(),
});

/** The reasons why a message cannot be sent to the cloud. */
export type CloudMessageErrorCode =
  | 'INVALID_PARTS'
  | 'UNSUPPORTED_PART'
  | 'ANNOTATION_BUDGET_EXCEEDED'
  | 'UNSUPPORTED_CARRIER'
  | 'UNPREPARED_RESOURCE'
  | 'METADATA_CONFLICT'
  | 'UNSUPPORTED_SOURCE';

export function refuseCloudMessage(code: CloudMessageErrorCode): never {
  throw new CodedError(code);
}
