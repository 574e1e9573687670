import type { Answer, StandInRequest } from './tamblo-stand-in.ts';

interface Drive {
  origin: string;
  driveFiles: { name: string; content: string }[];
}

const userPath = '/topapi/v2/user/get';
const uploadPath = '/storage/part';

/** Returns whether the path needs no token in the header: it is in the body, or the address itself is signed. */
export function isOpenDrivePath(path: string): boolean {
  return path === userPath || path === uploadPath;
}

/** Answers the requests that place a file in the Drive of a conversation. Returns undefined for any other. */
export function answerDrive(
  { path, body }: StandInRequest,
  { origin, driveFiles }: Drive,
): Answer | undefined {
  switch (path) {
    case userPath: {
      const unionid = `union-${new URLSearchParams(body).get('userid')}`;
      return { body: { errcode: 0, result: { unionid } } };
    }
    case '/v1.0/convFile/conversations/spaces/query':
      return { body: { space: { spaceId: 42 } } };
    case '/v1.0/storage/spaces/42/files/multiPartUploadInfos/init':
      return { body: { uploadKey: 'upload-1' } };
    case '/v1.0/storage/spaces/files/multiPartUploadInfos/query': {
      const headers = { 'x-signature': 'signed' };
      const headerSignatureInfo = { resourceUrls: [origin + uploadPath], headers };
      return { body: { multipartHeaderSignatureInfos: [{ partNumber: 2, headerSignatureInfo }] } };
    }
    case uploadPath:
      driveFiles.push({ name: '', content: String(body) });
      return {};
    case '/v1.0/storage/spaces/42/files/commit':
      driveFiles.at(-1)!.name = body.name;
      return { body: { dentry: { id: 7, uuid: ' node/1 ' } } };
    default:
      return undefined;
  }
}
