import {
  sendWithThrottling,
  type ThrottleOptions,
} from '#main/lib/app-connectors/worker-kit/retry-after.ts';
import type { TambloRequest } from './requests.ts';

/** Waits as long as the platform asks when it limits the rate, and then sends the request again. */
export function honourRateLimit(send: TambloRequest, options: ThrottleOptions): TambloRequest {
  return (address, init) => {
    // The body of a request object can be read only once.
    const attempt = () => send(address instanceof Request ? address.clone() : address, init);
    return sendWithThrottling(attempt, false, options);
  };
}
