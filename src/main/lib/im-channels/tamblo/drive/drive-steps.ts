import * as z from 'zod';
import { withDeliverableFile } from '../../framework/media/deliverable-files.ts';
import { defaultTambloEndpoints } from '../api/endpoints.ts';
import { jsonRequest } from '../api/json-request.ts';
import type { TambloRequest } from '../api/requests.ts';

/** Whose Drive is used, and with which rights. */
export interface DriveSession {
  accessToken: string;
  request: TambloRequest;
}

export interface SignedUpload {
  url: string;
  headers: Record<string, string>;
}

const storageAddress = '/v1.0/storage/spaces';
const rootFolderId = '0';
const requestTimeoutMs = 30_000;
const uploadTimeoutMs = 10 * 60_000;

const idSchema = z.union([z.string().trim().min(1), z.number()]).transform(String);
const userSchema = z.object({
  errcode: z.number(),
  errmsg: z.string().optional(),
  result: z.object({ unionid: z.string().optional() }).optional(),
});
const spaceSchema = z.object({ space: z.object({ spaceId: idSchema }) });
const initSchema = z.object({ uploadKey: z.string().min(1) });
const signatureSchema = z.object({
  multipartHeaderSignatureInfos: z.array(
    z.object({
      partNumber: z.number().optional(),
      headerSignatureInfo: z.object({
        resourceUrls: z.tuple([z.string().min(1)], z.string()),
        headers: z.record(z.string(), z.string()),
      }),
    }),
  ),
});
const dentrySchema = z.object({ dentry: z.object({ id: idSchema, uuid: z.unknown().optional() }) });

/** Returns the id by which all applications know the user. */
export async function queryUnionId(session: DriveSession, userId: string): Promise<string> {
  const label = 'Query Tamblo user details';
  const body = { access_token: session.accessToken, userid: userId, language: 'zh_CN' };
  const answer = await send(
    session,
    `${defaultTambloEndpoints.oapiBaseUrl}/topapi/v2/user/get`,
    {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded;charset=utf-8' },
      body: new URLSearchParams(body).toString(),
    },
    label,
  );
  const {
    errcode,
    errmsg = 'unknown error',
    result,
  } = parse(userSchema, answer, label, 'errcode is missing');
  if (errcode !== 0) throw new Error(`${label} failed: ${errcode} ${errmsg}`);
  if (!result?.unionid) throw new Error(`${label} failed: unionid is missing`);
  return result.unionid;
}

export async function queryConversationSpace(
  session: DriveSession,
  unionId: string,
  openConversationId: string,
): Promise<string> {
  const label = 'Query Tamblo conversation storage space';
  const path = '/v1.0/convFile/conversations/spaces/query';
  const answer = await post(session, path, unionId, { openConversationId }, label);
  return parse(spaceSchema, answer, label, 'spaceId is missing').space.spaceId;
}

/** Announces a file and returns the key of its upload. */
export async function initializeUpload(
  session: DriveSession,
  unionId: string,
  { spaceId, name }: { spaceId: string; name: string },
): Promise<string> {
  const label = 'Initialize Tamblo Drive multipart upload';
  const path = `${storageAddress}/${encodeURIComponent(spaceId)}/files/multiPartUploadInfos/init`;
  const body = { option: { preCheckParam: { parentId: rootFolderId, name } } };
  const answer = await post(session, path, unionId, body, label);
  return parse(initSchema, answer, label, 'uploadKey is missing').uploadKey;
}

export async function getUploadSignature(
  session: DriveSession,
  unionId: string,
  uploadKey: string,
): Promise<SignedUpload> {
  const label = 'Query Tamblo Drive multipart upload signature';
  const path = `${storageAddress}/files/multiPartUploadInfos/query`;
  const answer = await post(session, path, unionId, { uploadKey, partNumbers: [1] }, label);
  const missing = 'upload URL or headers are missing';
  const { multipartHeaderSignatureInfos: parts } = parse(signatureSchema, answer, label, missing);
  const part = parts.find(({ partNumber }) => partNumber === 1) ?? parts[0];
  if (!part) throw new Error(`${label} failed: ${missing}`);
  const { resourceUrls, headers } = part.headerSignatureInfo;
  return { url: resourceUrls[0], headers };
}

/** Uploads the whole file as one part. It is read while it is sent. */
export async function uploadPart(
  { request }: Pick<DriveSession, 'request'>,
  { url, headers }: SignedUpload,
  file: string,
): Promise<void> {
  const response = await withDeliverableFile(file, (body) =>
    request(url, {
      method: 'PUT',
      headers,
      body,
      redirect: 'error',
      signal: AbortSignal.timeout(uploadTimeoutMs),
    }),
  );
  if (response.ok) return;
  const reason = (await response.text()).trim().slice(0, 200);
  const status = `HTTP ${response.status}${reason && ` ${reason}`}`;
  throw new Error(`Upload Tamblo Drive file part failed: ${status}`);
}

/** Places the uploaded file in the Drive. */
export async function commitUpload(
  session: DriveSession,
  unionId: string,
  { spaceId, name, uploadKey }: { spaceId: string; name: string; uploadKey: string },
): Promise<{ dentryId: string; dentryUuid: string }> {
  const label = 'Commit Tamblo Drive file upload';
  const path = `${storageAddress}/${encodeURIComponent(spaceId)}/files/commit`;
  const body = { uploadKey, name, parentId: rootFolderId };
  const answer = await post(session, path, unionId, body, label);
  const { id, uuid } = parse(dentrySchema, answer, label, 'dentry id is missing').dentry;
  const dentryUuid = typeof uuid === 'string' ? uuid.trim() : '';
  if (!dentryUuid) throw new Error(`${label} failed: dentry uuid is missing`);
  return { dentryId: id, dentryUuid };
}

function post(
  session: DriveSession,
  path: string,
  unionId: string,
  body: unknown,
  label: string,
): Promise<unknown> {
  const address = `${defaultTambloEndpoints.apiBaseUrl}${path}?${new URLSearchParams({ unionId })}`;
  return send(session, address, jsonRequest(body, session), label);
}

async function send(
  { request }: DriveSession,
  address: string,
  options: RequestInit,
  label: string,
): Promise<unknown> {
  const signal = AbortSignal.timeout(requestTimeoutMs);
  const response = await request(address, { ...options, signal });
  if (response.ok) return response.json();
  const reason = (await response.text()).trim().slice(0, 200);
  throw new Error(`${label} failed: HTTP ${response.status}${reason && ` ${reason}`}`);
}

function parse<Answer>(
  schema: z.ZodType<Answer>,
  answer: unknown,
  label: string,
  problem: string,
): Answer {
  const result = schema.safeParse(answer);
  if (!result.success) throw new Error(`${label} failed: ${problem}`);
  return result.data;
}
