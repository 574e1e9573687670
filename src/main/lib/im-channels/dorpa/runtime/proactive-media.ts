import { extractNetworkCause } from '../../framework/platform-adapter/network-cause.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TambloRequest } from '../../tamblo/api/requests.ts';
import { type RobotMessage, sendRobotMessage } from '../../tamblo/runtime/proactive-messages.ts';

/** Sends an uploaded file to an employee. Returns whether the platform took it. */
export async function sendMediaProactive(
  { msgKey, msgParam }: RobotMessage,
  {
    robotCode,
    userId,
    accessToken,
    request,
    log,
  }: {
    robotCode: string;
    userId: string;
    accessToken: string;
    request: TambloRequest;
    log: CategoryLogger;
  },
): Promise<boolean> {
  try {
    const response = await sendRobotMessage(
      { type: 'user', userId },
      { msgKey, msgParam },
      { robotCode, accessToken, request },
    );
    if (response.ok) return true;
    const body = (await response.text()).slice(0, 300);
    log.warn('Media proactive send failed', { status: response.status, body, msgKey });
  } catch (error) {
    log.warn('Media proactive send error', { cause: extractNetworkCause(error) });
  }
  return false;
}
