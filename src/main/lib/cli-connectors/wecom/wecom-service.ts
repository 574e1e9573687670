import { readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { t } from '#main/lib/desktop/language.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { redactToolText, describeToolFailure } from '../service-tools/tool-output.ts';
import type { RunToolSignIn, ToolService } from '../service-tools/tool-service.ts';

/** WeCom keeps a code for a few minutes. */
const signInTimeoutMs = 5 * 60_000;
const qrCodeTimeoutMs = 30_000;
const statusTimeoutMs = 15_000;
const botTimeoutMs = 60_000;
const imageName = 'code.png';
/** The last bytes of each PNG file. */
const imageEnd = Buffer.from('IEND\xae\x42\x60\x82', 'latin1');

/** Drives WeCom's own tool, whose account is a bot that acts for the user. */
export const wecomService: ToolService = {
  variablePrefix: 'WECOM_CLI_',
  getVariables: (directory) => ({
    WECOM_CLI_CONFIG_DIR: path.join(directory, 'config'),
    WECOM_CLI_TMP_DIR: path.join(directory, 'tmp'),
  }),

  async readAccount(run) {
    const { exitCode, stdout, stderr } = await run(['auth', 'show'], {
      timeoutMs: statusTimeoutMs,
    });
    const output = stdout.toString();
    if (exitCode !== 0) throw new Error(describeToolFailure(output || stderr.toString()));
    if (!/^Status: authorized$/m.test(output)) return undefined;
    const [, name] = /^Bot ID: (.+)$/m.exec(output) ?? [];
    return { name: name && redactToolText(name) };
  },

  signIn: (run, present, signal) =>
    withTemporaryDirectory('wecom-sign-in-', async (directory) => {
      const image = path.join(directory, imageName);
      const expiresAt = Date.now() + signInTimeoutMs;
      const stopped = new AbortController();
      let isPresented = false;
      const presentImage = async (): Promise<void> => {
        const content = await readFile(image).catch(() => undefined);
        if (isPresented || !content?.subarray(-imageEnd.length).equals(imageEnd)) return;
        isPresented = true;
        clearTimeout(timer);
        present({ qrCode: `data:image/png;base64,${content.toString('base64')}`, expiresAt });
      };
      const timer = setTimeout(() => stopped.abort(), qrCodeTimeoutMs);
      const signInArguments = ['--noninteractive', '--no-browser', '--output-qrcode', image];
      const { exitCode, stdout, error } = await run(['auth', 'init', ...signInArguments], {
        cwd: directory,
        timeoutMs: signInTimeoutMs,
        signal: stopped.signal,
        // The tool says something once it has written the image, and then waits for the user.
        onOutput: () => void presentImage(),
      }).finally(() => clearTimeout(timer));
      signal.throwIfAborted();
      if (stopped.signal.aborted) throw new Error(t('cliTools.wecom.noQrCode'));
      if (error === 'CLI_TIMEOUT') throw new Error(t('cliTools.signInExpired'));
      if (exitCode !== 0) throw new Error(describeToolFailure(stdout.toString()));
      if (!(await wecomService.readAccount(run)))
        throw new Error(t('cliTools.wecom.notAuthorized'));
    }),

  /** The tool cannot sign out, but it keeps the bot's secret nowhere else. */
  signOut: (directory) => rm(directory, { recursive: true, force: true, maxRetries: 3 }),

  async execute(run, { args }) {
    // A sign-in would replace the user's bot, and waits for a terminal.
    if (args[0] === 'auth' && args[1] === 'init') throw new Error(t('cliTools.signInInSettings'));
    return run(args);
  },
};

/** Signs in as a bot that the user or their administrator has created. */
export const signInAsBot =
  (botId: string, secret: string): RunToolSignIn =>
  async (run) => {
    // The tool asks for both, and reads the answers only from a terminal.
    const { exitCode, stdout, error } = await run(['auth', 'init', '--manual'], {
      inTerminal: true,
      input: `${botId}\r${secret}\r`,
      timeoutMs: botTimeoutMs,
    });
    if (error === 'CLI_TIMEOUT') throw new Error(t('cliTools.noAnswer'));
    const output = stripVTControlCharacters(stdout.toString()).replaceAll(secret, '[REDACTED]');
    if (exitCode !== 0) throw new Error(describeToolFailure(output));
    if (!(await wecomService.readAccount(run))) throw new Error(t('cliTools.wecom.notAuthorized'));
  };
