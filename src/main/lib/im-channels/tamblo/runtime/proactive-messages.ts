import { defaultTambloEndpoints } from '../api/endpoints.ts';
import { jsonRequest } from '../api/json-request.ts';
import type { TambloRequest } from '../api/requests.ts';
import type { CardTarget } from '../cards/card-requests.ts';

/** A message of one of the kinds that the platform defines for robots. */
export interface RobotMessage {
  msgKey: 'sampleMarkdown' | 'sampleImageMsg' | 'sampleFile' | 'sampleAudio';
  msgParam: Readonly<Record<string, string>>;
}

export interface RobotSender {
  robotCode: string;
  accessToken: string;
  request: TambloRequest;
}

/** Sends a message that answers none, to a user or a group. */
export function sendRobotMessage(
  target: CardTarget,
  { msgKey, msgParam }: RobotMessage,
  { robotCode, accessToken, request }: RobotSender,
): Promise<Response> {
  const [path, receiver] =
    target.type === 'user'
      ? ['oToMessages/batchSend', { userIds: [target.userId] }]
      : ['groupMessages/send', { openConversationId: target.openConversationId }];
  return request(
    `${defaultTambloEndpoints.apiBaseUrl}/v1.0/robot/${path}`,
    jsonRequest(
      { robotCode, ...receiver, msgKey, msgParam: JSON.stringify(msgParam) },
      { accessToken },
    ),
  );
}
