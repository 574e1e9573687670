/** What a user can do with a command-line tool. `sign-in` may need a code that is scanned or a page that is opened. */
export type CommandLineToolAction =
  | 'install'
  | 'remove'
  | 'update'
  | 'enable'
  | 'disable'
  | 'sign-in'
  | 'cancel-sign-in'
  | 'sign-out';

export type CommandLineToolStatus =
  | 'not-installed'
  | 'installing'
  /** The tool has not said yet which account it uses. */
  | 'checking'
  | 'signed-out'
  | 'signing-in'
  | 'ready'
  | 'disabled'
  | 'failed'
  /** There is no program for this system. */
  | 'unsupported';

/** One row of the page with the command-line tools. */
export interface CommandLineTool {
  id: string;
  name: string;
  description?: string;
  /** What the agent types, such as `qrcode`. */
  commands: readonly string[];
  status: CommandLineToolStatus;
  version?: string;
  /** The signed-in account, as its service names it. */
  account?: string;
  /** A sentence for the user that says why the tool does not work. */
  problem?: string;
  /** What waits for the user while the tool signs in. */
  signIn?: { qrCode?: string; url?: string; userCode?: string; expiresAt?: number };
  /** True if the user can also sign in with the ID and the secret of a bot. */
  acceptsBot?: boolean;
  /** What the user should know before switching the tool on, such as what it reports to its service. */
  notice?: string;
  actions: readonly CommandLineToolAction[];
}
