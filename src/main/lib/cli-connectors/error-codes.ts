import type { KpwManagedAuthErrorCode } from './kpw/execution/managed-auth-error.ts';
import type { KpwProfileErrorCode } from './kpw/execution/profile-error.ts';
import type { HttpProxyErrorCode } from './proxy/proxy-request.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    cliConnectors:
      | HttpProxyErrorCode
      | KpwManagedAuthErrorCode
      | KpwProfileErrorCode
      /** The program is missing or damaged, or the system has not started it. */
      | 'KPW_SPAWN_FAILED'
      /** A call has ended, but its temporary files are still there. */
      | 'CONNECTOR_CLEANUP_FAILED'
      /** An application cannot call the tool now. The details hold the reason. */
      | 'KPW_DIRECT_CHANNEL_UNAVAILABLE'
      /** The directory of the agent's shell does not exist any more. */
      | 'CLI_CWD_INVALID'
      /** A sandboxed shell stands in a directory that the host does not have, or that the task may not use. */
      | 'CLI_CWD_OUTSIDE_WORKSPACE'
      /** The low-code platform has answered a request for a sign-in ticket with something else. */
      | 'FELTO_TICKET_INVALID'
      /** The low-code platform has issued no sign-in ticket. */
      | 'FELTO_TICKET_REFUSED';
  }
}
