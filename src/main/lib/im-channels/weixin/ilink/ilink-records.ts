import * as z from 'zod';

/** The service's codes of a message's parts. */
export const MessageItemType = { TEXT: 1, IMAGE: 2, VOICE: 3, FILE: 4, VIDEO: 5 } as const;

/** The service's codes of who wrote a message. */
export const MessageSource = { USER: 1, BOT: 2 } as const;

/** The service's codes of an upload's kind. */
export const UploadMediaType = { IMAGE: 1, VIDEO: 2, FILE: 3, VOICE: 4 } as const;

export const TypingStatus = { TYPING: 1, CANCEL: 2 } as const;

// A field of an unexpected form is left out, because the rest of the message can still be answered.
const text = z.string().optional().catch(undefined);

const mediaSchema = z
  .object({
    /** Names the file on the CDN. */
    encrypt_query_param: text,
    aes_key: text,
    full_url: text,
  })
  .optional()
  .catch(undefined);

const itemFields = {
  type: z.number(),
  text_item: z
    .object({ text: z.union([z.string(), z.number()]).optional().catch(undefined) })
    .optional()
    .catch(undefined),
  voice_item: z.object({ text, media: mediaSchema }).optional().catch(undefined),
  /** The hexadecimal key of an image replaces the one of its media record. */
  image_item: z.object({ media: mediaSchema, aeskey: text }).optional().catch(undefined),
  file_item: z.object({ media: mediaSchema, file_name: text }).optional().catch(undefined),
  video_item: z.object({ media: mediaSchema }).optional().catch(undefined),
};

const quotedItemSchema = z.object(itemFields);

const itemSchema = z.object({
  ...itemFields,
  ref_msg: z
    .object({ title: text, message_item: quotedItemSchema.optional().catch(undefined) })
    .optional()
    .catch(undefined),
});

const messageIdSchema = z.union([z.string(), z.number()]).transform(String);

export const ilinkMessageSchema = z.object({
  message_id: messageIdSchema.optional(),
  client_id: text,
  from_user_id: z.string().min(1),
  message_type: z.number().optional().catch(undefined),
  create_time_ms: z.number().optional().catch(undefined),
  context_token: text,
  item_list: z.array(itemSchema).default([]),
});

export const updatesSchema = z.object({
  ret: z.number().default(0),
  errcode: z.number().optional(),
  errmsg: z.string().optional(),
  msgs: z.array(z.unknown()).default([]),
  get_updates_buf: z.string().optional(),
});

export const configSchema = z.object({
  ret: z.number().optional(),
  errmsg: z.string().optional(),
  typing_ticket: z.string().optional(),
});

export const answerSchema = z.object({
  ret: z.number().optional(),
  errcode: z.number().optional(),
  errmsg: z.string().optional(),
  message_id: messageIdSchema.optional(),
});

export const uploadUrlSchema = z.looseObject({
  ret: z.number().optional(),
  errmsg: z.string().optional(),
  /** Names the upload on the CDN. */
  upload_param: z.string().optional(),
  upload_full_url: z.string().optional(),
});

export const qrCodeSchema = z.object({
  qrcode: z.string().min(1),
  qrcode_img_content: z.string().min(1),
});

export const qrStatusSchema = z.looseObject({
  status: z.string(),
  /** The host that goes on with the login, because the account lives there. */
  redirect_host: z.string().optional(),
  bot_token: z.string().optional(),
  baseurl: z.string().optional(),
});

export type IlinkMessage = z.infer<typeof ilinkMessageSchema>;
export type MessageItem = z.infer<typeof itemSchema>;
export type UpdatesResponse = z.infer<typeof updatesSchema>;
export type UploadUrlResponse = z.infer<typeof uploadUrlSchema>;
export type QrStatus = z.infer<typeof qrStatusSchema>;

export interface UploadUrlRequest {
  /** The client's key of this upload. */
  filekey: string;
  media_type: number;
  to_user_id: string;
  /** The size and digest before encryption. */
  rawsize: number;
  rawfilemd5: string;
  /** The size after encryption. */
  filesize: number;
  thumb_rawsize?: number;
  thumb_rawfilemd5?: string;
  thumb_filesize?: number;
  no_need_thumb?: boolean;
  aeskey: string;
}

/** A part of a message to the user. */
export interface OutboundItem {
  type: number;
  [record: string]: unknown;
}
