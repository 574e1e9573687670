import { realpath } from 'node:fs/promises';
import * as z from 'zod';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { t } from '#main/lib/desktop/language.ts';
import { removeClaimPhysicalDirectory } from '#main/lib/system/claim-files/remove-directory.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type {
  CommandLineTool,
  CommandLineToolAction,
} from '#shared/cli-connectors/command-line-tool.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CliRun } from '../road/run-cli.ts';
import type { CliInvocation } from '../road/transports.ts';
import type { CommandLineToolOwner, ListOptions, ToolMention } from '../tool-owner.ts';
import { AccountReader } from './account-reader.ts';
import type { PinnedProgram } from './pinned-program.ts';
import { SignIn } from './sign-in.ts';
import type { OpenTerminal } from './terminal.ts';
import { ToolRuns } from './tool-runs.ts';
import type { RunToolSignIn, ToolService } from './tool-service.ts';
import type { ToolSkill } from './tool-skills.ts';

export interface ServiceToolDeps {
  /** Begins with the owner's name and a colon. */
  id: string;
  command: string;
  /** Under this name messages mention the tool. By default, it is the command. */
  mention?: string;
  /** Read whenever the tool is listed, because the user may change the language. */
  getTexts: () => Pick<CommandLineTool, 'name' | 'description' | 'notice' | 'acceptsBot'>;
  program: Pick<
    PinnedProgram<never>,
    'isSupported' | 'isInstalling' | 'find' | 'ensure' | 'install'
  > & {
    /** Deletes a program that no other identity uses. */
    remove?: () => Promise<void>;
  };
  service: ToolService;
  skill: ToolSkill;
  /** By default, it is a setting of its own. */
  state?: StoredState;
  getDirectory: (identityKey: string) => string;
  /** Returns the environment of programs from other makers. */
  createEnvironment: () => Promise<Record<string, string>>;
  /** Returns whether the organisation allows the tool. */
  isAllowed: () => boolean;
  onChanged: () => void;
  /** By default, the system's own program opens the terminal, which Windows lacks. */
  openTerminal?: OpenTerminal;
  log: CategoryLogger;
}

/** What one identity is doing with the tool. */
interface Session {
  runs: ToolRuns;
  account: AccountReader;
  signIn?: SignIn;
  /** True if the account works meanwhile, and the sign-in only adds a permission. */
  isExtension?: boolean;
}

const stateSchema = z.enum(['absent', 'off', 'on']);
type State = z.infer<typeof stateSchema>;

/** Keeps the current identity's choice. */
interface StoredState {
  read: () => State;
  write: (state: State) => void;
}

/**
 * The command-line tool of a service on which the user has an account. All users of the computer share the program. Each
 * identity has its own switch, sign-in and skill.
 */
export class ServiceTool implements CommandLineToolOwner {
  readonly #deps: ServiceToolDeps;
  readonly #stored: StoredState;
  readonly #sessions = new Map<string, Session>();
  readonly #changes = new KeyedMutex();
  /** What the organisation has allowed when the skill was brought in line. */
  readonly #followed = new Map<string, boolean>();

  constructor(deps: ServiceToolDeps) {
    this.#deps = deps;
    const setting = defineSetting({
      key: `commandLineTool:${deps.id}`,
      schema: stateSchema,
      default: 'absent',
      scope: 'identity',
    });
    this.#stored = deps.state ?? {
      read: () => getSetting(setting),
      write: (state) => setSetting(setting, state),
    };
  }

  get command(): string {
    return this.#deps.command;
  }

  /** Returns what the agent's shell offers to the current identity. */
  listCommands(): string[] {
    const { isAllowed, command } = this.#deps;
    if (this.#state !== 'on') return [];
    this.#followRules();
    return isAllowed() ? [command] : [];
  }

  async execute(request: CliInvocation): Promise<CliRun> {
    const { cwd, env, input } = request;
    const scope = requireChatIdentityScope();
    // The user may have switched it off since the shell has listed it.
    if (this.listCommands().length === 0) throw new Error(t('cliTools.notEnabled'));
    const { signal: ended } = this.#session(scope).runs;
    const invocation = { ...request, signal: AbortSignal.any([ended, request.signal]) };
    const run = this.#session(scope).runs.bind({ signal: invocation.signal, cwd, env, input });
    return this.#deps.service.execute(run, invocation, async (runSignIn) => {
      const signIn = this.#startSignIn(scope, runSignIn, true);
      await signIn.presented;
      return signIn.step;
    });
  }

  async list({ patienceMs }: ListOptions = {}): Promise<CommandLineTool[]> {
    const { id, command, getTexts, isAllowed } = this.#deps;
    if (this.#state === 'on') this.#followRules();
    if (!isAllowed() && this.#state === 'absent') return [];
    return [{ id, ...getTexts(), commands: [command], ...(await this.#describe(patienceMs)) }];
  }

  listMentions(): ToolMention[] {
    const { command, mention = command, getTexts, skill } = this.#deps;
    const { name, description } = getTexts();
    const commands = this.listCommands();
    return [{ id: mention, name, description, commands, listSkillNames: skill.listNames }];
  }

  async run(_toolId: string, action: CommandLineToolAction): Promise<void> {
    const scope = requireChatIdentityScope();
    try {
      if (action === 'sign-in') await this.#signIn(scope);
      else if (action === 'cancel-sign-in') await this.#session(scope).signIn?.cancel();
      else await this.#change(scope, action);
    } finally {
      this.#deps.onChanged();
    }
  }

  /** Signs in with what the user has entered, in place of a sign-in that is under way. Settles when that is done. */
  async signInWith(runSignIn: RunToolSignIn): Promise<void> {
    const scope = requireChatIdentityScope();
    await this.#session(scope).signIn?.cancel();
    await this.#signIn(scope, runSignIn);
  }

  /** Ends the tool, or brings its skill back, after the organisation has changed which tools are allowed. */
  async reconcile(): Promise<void> {
    await this.#applyRules(this.#deps.skill.install);
  }

  async #applyRules(installSkill: () => Promise<void>): Promise<void> {
    const { isAllowed, skill, onChanged } = this.#deps;
    const scope = requireChatIdentityScope();
    await this.#changes.run(scope.identityKey, async () => {
      assertLocalIdentityScope(scope);
      if (this.#state !== 'on') return;
      if (isAllowed()) {
        await installSkill();
      } else {
        await this.#endSession(scope);
        await skill.remove();
      }
    });
    onChanged();
  }

  /** Brings the skill in line when the tool is first used, and whenever the organisation's decision has changed. */
  #followRules(): void {
    const { isAllowed, skill, log } = this.#deps;
    const key = JSON.stringify(requireChatIdentityScope());
    const decision = isAllowed();
    const earlier = this.#followed.get(key);
    if (earlier === decision) return;
    this.#followed.set(key, decision);
    const update = earlier === undefined ? skill.update : undefined;
    this.#applyRules(update ?? skill.install).catch((error: unknown) => {
      log.warn('Failed to update the skill of a command-line tool', { error: errorMessage(error) });
    });
  }

  /** Ends what runs for any identity. Call it when an identity leaves. */
  async stop(): Promise<void> {
    const sessions = Array.from(this.#sessions.values());
    this.#sessions.clear();
    this.#followed.clear();
    await Promise.all(sessions.map((session) => endSession(session)));
  }

  async #describe(
    patienceMs?: number,
  ): Promise<Pick<CommandLineTool, 'status' | 'actions'> & Partial<CommandLineTool>> {
    const { program, isAllowed, log } = this.#deps;
    if (!isAllowed()) {
      // What is left of the tool is still the user's to delete.
      const problem = t('cliTools.notAllowed');
      return { status: 'disabled', problem, actions: ['sign-out', 'remove'] };
    }
    if (!program.isSupported) return { status: 'unsupported', actions: [] };
    if (program.isInstalling) return { status: 'installing', actions: [] };
    if (this.#state === 'absent') return { status: 'not-installed', actions: ['install'] };
    const installed = await program.find();
    if (!installed) {
      const problem = t('cliTools.programMissing');
      return { status: 'failed', problem, actions: ['install', 'remove'] };
    }
    const { version } = installed;
    if (this.#state === 'off')
      return { status: 'disabled', version, actions: ['enable', 'remove'] };
    const scope = requireChatIdentityScope();
    const { signIn, isExtension, account: reader } = this.#session(scope);
    const signingIn = {
      status: 'signing-in',
      version,
      signIn: signIn?.step,
      actions: ['cancel-sign-in'],
    } as const;
    if (signIn?.isRunning && !isExtension) return signingIn;
    const problem = signIn?.error === undefined ? undefined : errorMessage(signIn.error);
    try {
      const account = await reader.read(patienceMs);
      if (account === 'unknown') {
        return { status: 'checking', version, actions: ['disable', 'remove'] };
      }
      if (!account && signIn?.isRunning) return signingIn;
      if (!account) {
        return {
          status: 'signed-out',
          version,
          problem,
          actions: ['sign-in', 'disable', 'remove'],
        };
      }
      const tool = { status: 'ready', version, account: account.name } as const;
      if (signIn?.isRunning) {
        const actions = ['cancel-sign-in', 'sign-out', 'disable', 'remove'] as const;
        return { ...tool, signIn: signIn.step, actions };
      }
      return { ...tool, actions: ['sign-out', 'disable', 'remove'] };
    } catch (error) {
      assertLocalIdentityScope(scope);
      log.warn('Failed to read the account of a command-line tool', { error: errorMessage(error) });
      const actions = ['sign-in', 'disable', 'remove'] as const;
      return { status: 'failed', version, problem: errorMessage(error), actions };
    }
  }

  async #signIn(scope: LocalIdentityScope, runSignIn = this.#deps.service.signIn): Promise<void> {
    this.#assertAllowed();
    if (this.#state !== 'on') throw new Error(t('cliTools.notEnabled'));
    const signIn = this.#startSignIn(scope, runSignIn);
    await signIn.presented;
    if (signIn.error !== undefined) throw signIn.error;
  }

  /** Returns the sign-in that is under way, if there is one. */
  #startSignIn(scope: LocalIdentityScope, runSignIn: RunToolSignIn, isExtension = false): SignIn {
    const { id, program, onChanged, log } = this.#deps;
    const session = this.#session(scope);
    if (session.signIn?.isRunning) return session.signIn;
    session.isExtension = isExtension;
    session.account.forget();
    session.signIn = new SignIn(
      async (present, signal) => {
        await program.ensure();
        signal.throwIfAborted();
        await runSignIn(this.#session(scope).runs.bind({ signal }), present, signal);
        log.info('Signed in to a command-line tool', { id });
      },
      () => {
        session.account.forget();
        onChanged();
      },
    );
    return session.signIn;
  }

  #change(scope: LocalIdentityScope, action: CommandLineToolAction): Promise<void> {
    const { program, service, skill, onChanged } = this.#deps;
    const directory = this.#directory(scope);
    if (action === 'disable' || action === 'remove') {
      // From now on the agent cannot reach the tool, whatever fails below.
      this.#switchOff();
    }
    return this.#changes.run(scope.identityKey, async () => {
      assertLocalIdentityScope(scope);
      if (action === 'install' || action === 'update' || action === 'enable') {
        this.#assertAllowed();
        const installation = action === 'update' ? program.install() : program.ensure();
        onChanged();
        await installation;
        assertLocalIdentityScope(scope);
        await skill.install();
        assertLocalIdentityScope(scope);
        this.#state = 'on';
        return;
      }
      // An earlier change may have switched it on meanwhile.
      if (action !== 'sign-out') this.#switchOff();
      await this.#endSession(scope);
      if (action !== 'sign-out') await skill.remove();
      if (action !== 'disable') await service.signOut(directory);
      if (action !== 'remove') return;
      if (await pathExists(directory)) {
        await service.forgetAccount?.(this.#session(scope).runs.bind());
        // Some tools keep their downloads in folders that are read-only.
        await removeClaimPhysicalDirectory(await realpath(directory), true);
      }
      await program.remove?.();
      assertLocalIdentityScope(scope);
      this.#state = 'absent';
    });
  }

  #switchOff(): void {
    if (this.#state !== 'absent') this.#state = 'off';
  }

  #session(scope: LocalIdentityScope): Session {
    const key = JSON.stringify(scope);
    let session = this.#sessions.get(key);
    if (!session) {
      const { service, onChanged } = this.#deps;
      const runs = new ToolRuns({ ...this.#deps, scope, directory: this.#directory(scope) });
      const account = new AccountReader(() => service.readAccount(runs.bind()), onChanged);
      session = { runs, account };
      this.#sessions.set(key, session);
    }
    return session;
  }

  async #endSession(scope: LocalIdentityScope): Promise<void> {
    const session = this.#session(scope);
    this.#sessions.delete(JSON.stringify(scope));
    await endSession(session);
  }

  #directory({ identityKey }: LocalIdentityScope): string {
    return this.#deps.getDirectory(identityKey);
  }

  #assertAllowed(): void {
    if (!this.#deps.isAllowed()) throw new Error(t('cliTools.notAllowed'));
  }

  get #state(): State {
    return this.#stored.read();
  }

  set #state(state: State) {
    this.#stored.write(state);
  }
}

/** Resolves when no process of the session can write any more. */
async function endSession({ runs, signIn }: Session): Promise<void> {
  runs.abort();
  await signIn?.cancel();
  await runs.whenEnded();
}
