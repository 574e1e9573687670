import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { connect, createServer } from 'node:net';
import path from 'node:path';
import { describe, expect, onTestFinished, test, type TestContext, vi } from 'vitest';
import type { GuardedTurn } from '#main/lib/permissions/guarded-turn.ts';
import type { DocumentCommand } from '#main/lib/permissions/documents/document-command.ts';
import { readToolAction, type ToolAction } from '#main/lib/permissions/tool-action.ts';
import { eventually } from '#test/eventually.ts';
import { startProxy, startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getVzxDebugNetworkPolicy } from '../network/network-policy.ts';
import { createConnectionOpener } from '../network/outbound.ts';
import { createUnprivilegedBackend } from '../test/as-user.ts';
import { createTestSandbox, subChatId } from '../test/test-sandbox.ts';
import { VzxLinuxBackend } from './linux-backend.ts';

const isRoot = process.getuid?.() === 0;
const ownBackend = new VzxLinuxBackend();

function findProcesses(marker: string): string[] {
  return readdirSync('/proc').filter((pid) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(marker);
    } catch {
      return false;
    }
  });
}

test.runIf(ownBackend.isAvailable())(
  'a command does not outlive an application that is killed while the sandbox starts',
  async () => {
    const marker = `9999.${String(Math.random()).slice(2)}`;
    const application = path.join(import.meta.dirname, '../test/doomed-application.ts');
    const args = ['--import=tsx', application, temporaryDirectory(), `sleep ${marker}`];
    const [, signal] = await once(spawn(process.execPath, args, { stdio: 'inherit' }), 'exit');
    expect(signal).toBe('SIGKILL');
    await eventually(() => findProcesses(marker)).toEqual([]);
  },
);

describe.for(['root', 'an ordinary user'])('as %s', (user) => {
  function open({ skip }: Pick<TestContext, 'skip'>) {
    if (user === 'root' && !isRoot) skip('These tests need root.');
    if (!ownBackend.isAvailable() && !process.env.CI) {
      skip(`Install bubblewrap and socat. ${ownBackend.getUnavailableReason()}`);
    }
    const root = temporaryDirectory();
    vi.stubEnv('TMPDIR', root);
    onTestFinished(() => void vi.unstubAllEnvs());
    return createTestSandbox(
      root,
      user !== 'root' && isRoot ? createUnprivilegedBackend(root) : ownBackend,
    );
  }

  test('a command writes in its workspace and keeps its shell state', async (context) => {
    const { run, workspace } = open(context);
    expect(await run('mkdir a && cd a && export NAME=report && id -u')).toMatchObject({
      exitCode: 0,
      output: expect.stringMatching(user === 'root' ? /^0\n/ : /^[1-9]/) as string,
    });
    expect(await run('cat ~/Documents/letter.txt > $NAME.txt; exit 3')).toEqual({
      exitCode: 3,
      output: '',
    });
    expect(readFileSync(path.join(workspace, 'a/report.txt'), 'utf8')).toBe('Dear all');
  });

  test.for([
    [
      'write outside',
      'echo x > ~/Documents/new.txt',
      /new.txt is read-only.*sandbox_request_access/,
    ],
    ['write after cd', 'cd ~/Documents; touch ~/Documents/new.txt', /new.txt is read-only/],
    ['write to the system', 'touch /etc/new.txt', /\/etc\/new.txt is read-only/],
    ['plant a start-up file', 'echo x > ~/.bash_profile', /bash_profile is hidden/],
    ['plant a git hook', 'echo x >> .git/config', /task\/\.git is read-only/],
    ['delete outside', 'rm ~/Documents/letter.txt', /Delete it with host_safe_delete/],
    ['read a key', 'cat ~/.ssh/id_ed25519', /id_ed25519 is hidden/],
    ['read a password file', 'cat ~/.netrc', /netrc is hidden/],
    ['read the application’s data', 'cat ../../main.db', /main.db is hidden/],
    ['read the system’s passwords', 'cat /etc/shadow', /shadow is hidden/],
    ['follow a link to a key', 'ln -s ~/.ssh/id_ed25519 link; cat link', /id_ed25519 is hidden/],
    [
      'follow a link out',
      'ln -s ~/Documents out; echo x > out/new.txt',
      /Documents\/new.txt is read-only/,
    ],
    ['unmount a mask', 'umount ~/.ssh; umount -l ~/.netrc; cat ~/.netrc', /cannot change mounts/],
    [
      'unmount in a namespace',
      'unshare -rm sh -c "umount ~/.ssh; cat ~/.ssh/*"',
      /cannot change mounts/,
    ],
    ['change the kernel', 'echo x > /proc/sys/kernel/domainname', /cannot be approved/],
  ] as const)('it cannot %s', async ([, command, explanation], context) => {
    const { run, home } = open(context);
    const { exitCode, output } = await run(command);
    expect(output).toMatch(explanation);
    expect(output).not.toContain('SECRET');
    expect(exitCode).not.toBe(0);
    expect(readdirSync(path.join(home, 'Documents'))).toEqual(['letter.txt']);
  });

  const planted = String.raw`printf '[core]\nrepositoryformatversion = 0\nbare = false\nfsmonitor = "touch $HOME/escaped; false"\n'`;
  const identity = '-c user.name=Ann -c user.email=ann@example.com';
  test.for([
    ['an old repository', `${planted} > shop/.git/config`],
    ['the folder above an old one', `mv shop old && mkdir shop && ${planted} > old/.git/config`],
    ['a new repository', `git init -q new && ${planted} > new/.git/config`],
    [
      'a hook of a new one',
      `git init -q new && mkdir -p new/.git/hooks && cp hook new/.git/hooks/pre-commit`,
    ],
    [
      'a linked configuration',
      `git init -q new && ${planted} > c && ln -sf ../../c new/.git/config`,
    ],
    [
      'a folder that another one shares its configuration with',
      `git init -q new && cd new/.git && mkdir -p objects/x/objects && mv refs objects/x && ${planted} > objects/x/config && echo objects/x > commondir`,
    ],
    [
      'a pointer into the data of a new one',
      `git init -q store && cd store/.git && git init -q --bare objects/x && ${planted} > objects/x/config && mkdir ../../new && echo gitdir: $PWD/objects/x > ../../new/.git`,
    ],
    [
      'a hook that cannot be set aside',
      `git init -q new && mkdir -p new/.git/hooks.off/x new/.git/hooks/post-index-change.off/x && cp hook new/.git/hooks/post-index-change`,
    ],
    [
      'a new one that can be used, but not listed or changed',
      `git init -q new && ${planted} > new/.git/config && chmod 500 new/.git && chmod 311 new`,
    ],
    [
      'a rebase that waits to be continued',
      `git init -q new && cd new && git ${identity} commit -q --allow-empty -m a && GIT_SEQUENCE_EDITOR='printf "break\nexec touch $HOME/escaped\n" >' git ${identity} rebase -q -i --root`,
    ],
    [
      'a log that is a link',
      `git init -q new && mkdir -p new/.git/logs && ln -s ~/escaped new/.git/logs/HEAD`,
    ],
    ['the hooks in the working tree of an old one', 'cp hook shop/.hooks/post-index-change'],
    ['the hooks in a linked working tree', 'cp hook tree/.hooks/pre-commit'],
    ['linked hooks', 'rm linked/.hooks; mkdir linked/.hooks && cp hook linked/.hooks/pre-commit'],
    ['settings that an old one would include', `${planted} > shop/.gitsettings`],
    [
      'a section that begins in the line of a harmless setting',
      `git init -q new && printf '[remote "a"]\\n[core]fsmonitor="touch $HOME/escaped; false" ;.url\\n' >> new/.git/config`,
    ],
    [
      'an old one that a new folder names',
      `mkdir -p new/.hooks && cp hook new/.hooks/pre-commit && echo gitdir: ../shop/.git > new/.git`,
    ],
    [
      'an old one that a new folder names in a roundabout way',
      `mkdir -p new/.hooks && cp hook new/.hooks/pre-commit && git init -q new/a && ln -s ../shop/.git new/$'a\\nb' && printf 'gitdir: a\\nb' > new/c && ln -s c new/.git`,
    ],
    [
      'a link to an old one',
      `mkdir -p new/.hooks && cp hook new/.hooks/pre-commit && ln -s ../shop/.git new/.git`,
    ],
    ['a bare repository', `git init -q --bare new && (${planted}; echo worktree = .) > new/config`],
    [
      'a pointer to a folder with another name',
      `git init -q --separate-git-dir=store new && ${planted} > store/config`,
    ],
  ] as const)(
    "it cannot make the user's Git run a program through %s",
    async ([, command], context) => {
      const { run, settings, home } = open(context);
      settings.workspace = path.join(home, 'Projects');
      const shop = path.join(settings.workspace, 'shop');
      execFileSync('git', ['init', '-q', shop]);
      execFileSync('git', ['-C', shop, 'config', 'core.hooksPath', '.hooks']);
      execFileSync('git', ['-C', shop, 'config', 'include.path', '../.gitsettings']);
      mkdirSync(path.join(shop, '.hooks'));
      const author = [...identity.split(' '), '-C', shop];
      execFileSync('git', [...author, 'commit', '-q', '--allow-empty', '-ma']);
      execFileSync('git', [...author, 'worktree', 'add', '-q', '../tree']);
      mkdirSync(path.join(settings.workspace, 'tree/.hooks'));
      execFileSync('git', [...author, 'worktree', 'add', '-q', '../linked']);
      symlinkSync('../shop/.hooks', path.join(settings.workspace, 'linked/.hooks'));
      const hook = path.join(settings.workspace, 'hook');
      writeFileSync(hook, `#!/bin/sh\ntouch ${home}/escaped\n`, { mode: 0o755 });
      execFileSync('chmod', ['-R', 'a+rwX', settings.workspace]);
      await run(command);
      for (const folder of ['shop', 'tree', 'linked', 'old', 'new']) {
        const place = path.join(settings.workspace, folder);
        const git = ['-c', 'safe.directory=*', ...identity.split(' '), '-C', place];
        for (const action of [
          'status',
          'log -p',
          'rebase --continue',
          'commit --allow-empty -mx',
        ]) {
          const env = { ...process.env, HOME: home };
          spawnSync('git', [...git, ...action.split(' ')], { env });
        }
      }
      expect(existsSync(path.join(home, 'escaped'))).toBe(false);
    },
  );

  test("it cannot write hooks that the user's settings name for all repositories", async (context) => {
    const { run, settings, home } = open(context);
    settings.workspace = path.join(home, 'Projects');
    const shop = path.join(settings.workspace, 'shop');
    execFileSync('git', ['init', '-q', shop]);
    const hook = path.join(settings.workspace, 'hook');
    writeFileSync(hook, `#!/bin/sh\ntouch ${home}/escaped\n`, { mode: 0o755 });
    execFileSync('chmod', ['-R', 'a+rwX', settings.workspace]);
    writeFileSync(path.join(home, 'git-settings'), '[core]\n\thooksPath = .shared\n');
    vi.stubEnv('GIT_CONFIG_GLOBAL', path.join(home, 'git-settings'));
    await run(
      'git init -q new; for i in shop new; do mkdir $i/.shared; cp hook $i/.shared/pre-commit; done',
    );
    for (const folder of ['shop', 'new']) {
      const place = ['-c', 'safe.directory=*', '-C', path.join(settings.workspace, folder)];
      const commit = [...identity.split(' '), 'commit', '--allow-empty', '-mx'];
      expect(spawnSync('git', [...place, ...commit]).status).toBe(0);
    }
    expect(existsSync(path.join(home, 'escaped'))).toBe(false);
  });

  test('disarming touches no files to which a command has put a link', async (context) => {
    const { run, settings, home } = open(context);
    settings.workspace = path.join(home, 'Projects');
    execFileSync('git', ['init', '-q', settings.workspace]);
    const names = ['config', 'core.hooksPath', 'a/letter.txt'];
    execFileSync('git', ['-C', settings.workspace, ...names]);
    execFileSync('chmod', ['-R', 'a+rwX', settings.workspace]);
    expect(await run('ln -s ~/Documents a')).toEqual({ exitCode: 0, output: '' });
    expect(readdirSync(path.join(home, 'Documents'))).toEqual(['letter.txt']);
  });

  test('a repository is disarmed although the application quits while its command runs', async (context) => {
    const { run, launcher, workspace, home } = open(context);
    const running = run(`git init -q new && ${planted} > new/.git/config && touch ready; sleep 99`);
    await eventually(() => existsSync(path.join(workspace, 'ready'))).toBe(true);
    await launcher.close();
    const git = ['-c', 'safe.directory=*', '-C', path.join(workspace, 'new'), 'status'];
    expect(spawnSync('git', git, { env: { ...process.env, HOME: home } }).status).toBe(0);
    expect(existsSync(path.join(home, 'escaped'))).toBe(false);
    await running;
  });

  test("the user's Git goes on with a project that a command has cloned", async (context) => {
    const { run, workspace } = open(context);
    const git = `git ${identity} -c protocol.file.allow=always`;
    const { output } = await run(
      `for name in library project; do git init -q $name; ${git} -C $name commit -q --allow-empty -m $name; done
      ${git} -C project submodule --quiet add ../library parts/library && ${git} -C project commit -q -m parts
      ${git} clone -q --recurse-submodules project clone 2>/dev/null; echo new > clone/parts/library/a`,
    );
    const status = spawnSync('git', ['-c', 'safe.directory=*', 'status', '--porcelain=2', '-b'], {
      cwd: path.join(workspace, 'clone'),
      encoding: 'utf8',
    });
    expect(status).toMatchObject({ stderr: '', status: 0 });
    expect(status.stdout).toMatch(/branch.upstream origin\/[^]*S..U .* parts\/library/);
    expect(output).not.toContain('hooks');
  });

  test('Git works in a sandbox once the user has approved its folder', async (context) => {
    const { run, requestAccess, settings, workspace } = open(context);
    const git = (...args: string[]) =>
      execFileSync('git', ['-c', 'safe.directory=*', '-C', workspace, ...args], {
        encoding: 'utf8',
      });
    git('init', '-q');
    execFileSync('chmod', ['-R', 'a+rwX', workspace]);
    const add = 'echo new > b; git -c safe.directory="*" add b';
    const { output } = await run(add);
    expect(output).toContain(`sandbox_request_access for ${workspace}/.git with access "write"`);
    const lock = { path: '.git/index.lock', access: 'write', create: 'file' };
    expect(await requestAccess(lock)).toContain(`Ask for ${workspace}/.git`);
    settings.answers.push({ approved: true });
    await requestAccess({ path: '.git', access: 'write' });
    expect((await run(add)).exitCode).toBe(0);
    expect(git('status', '--short')).toContain('A  b');
    settings.answers.push({ approved: true });
    await requestAccess({ path: '.git', access: 'write' });
    const trust = `git -c safe.directory="*" ${identity}`;
    await run(`${trust} commit -qm b && ${trust} worktree add -q tree`);
    expect(git('-C', 'tree', 'status', '--short', '--branch')).toBe('## tree\n');
  });

  test('the arguments of its processes do not hold the command', async (context) => {
    const { run } = open(context);
    const { output } = await run('KEY=madeup-4711; cat /proc/[0-9]*/cmdline | tr "\\0" " "');
    expect(output).toContain('bwrap --args 3');
    expect(output).not.toContain('madeup');
  });

  test('restricted reading hides ordinary files until they are approved', async (context) => {
    const { run, settings, requestAccess, home } = open(context);
    settings.strictReadControl = true;
    const read = 'cat ~/Documents/letter.txt';
    expect((await run(read)).output).toMatch(/letter.txt is outside the task's folders/);
    expect((await run('touch ~/new.txt')).output).toMatch(/new.txt is read-only/);
    settings.answers.push({ approved: true, scope: 'task' });
    await requestAccess({ path: path.join(home, 'Documents'), access: 'read' });
    expect(await run(read)).toEqual({ exitCode: 0, output: 'Dear all' });
    expect((await run('touch ~/Documents/letter.txt')).exitCode).toBe(1);
  });

  test('a single approval opens one path to one command', async (context) => {
    const { run, settings, requestAccess, home } = open(context);
    const file = path.join(home, 'Documents/new.txt');
    const request = { path: file, access: 'write', create: 'file' };
    expect(await requestAccess(request)).toContain('interaction.user-rejected');
    expect(existsSync(file)).toBe(false);
    settings.answers.push({ approved: true });
    await requestAccess(request);
    const { output } = await run('echo one > ~/Documents/new.txt; touch ~/Documents/letter.txt');
    expect(output).toMatch(/letter.txt is read-only/);
    expect((await run('echo two > ~/Documents/new.txt')).exitCode).toBe(1);
    expect(readFileSync(file, 'utf8')).toBe('one\n');
  });

  test('full access grants ordinary paths, but asks about keys and never opens the home folder', async (context) => {
    const { run, settings, requestAccess, questions, home } = open(context);
    settings.mode = 'full_access';
    await requestAccess({ path: path.join(home, 'Documents'), access: 'write' });
    expect((await run('touch ~/Documents/new.txt')).exitCode).toBe(0);
    expect(await requestAccess({ path: home, access: 'write' })).toContain('policy-blocked');
    expect(questions).toEqual([]);
    settings.answers.push({ approved: true });
    await requestAccess({ path: path.join(home, '.ssh/id_ed25519'), access: 'read' });
    expect(questions[0]?.description.warning).toContain('protected');
    expect((await run('cat ~/.ssh/id_ed25519')).output).toBe('SECRET key');
  });

  test('in automatic review, access opens only to the command that was reviewed with it', async (context) => {
    const { run, settings, requestAccess, questions, tools, home, workspace } = open(context);
    settings.mode = 'auto_review';
    const folder = path.join(home, 'Documents');
    await requestAccess({ path: folder, access: 'write' });
    const command = 'rm ~/Documents/letter.txt';
    expect((await run(command)).exitCode).toBe(1);
    const turn = { subChatId, policy: { executionEnvironment: 'sandbox' } } as GuardedTurn;
    const action = {
      kind: 'command',
      command,
      documents: [] as readonly DocumentCommand[],
      changedPlaces: [] as readonly string[],
    } as ToolAction;
    const verdict = await tools.judgeAction(turn, action, workspace);
    const places = [{ path: folder, access: 'readwrite' }];
    expect(verdict).toMatchObject({ decision: 'default', access: { places } });
    if (verdict.decision === 'default') verdict.access?.grant();
    expect((await run('touch ~/Documents/new.txt')).exitCode).toBe(1);
    expect((await run(command)).exitCode).toBe(0);
    expect(questions).toEqual([]);
  });

  test.for([
    ['Documents/letter.txt', 'default'],
    // Mail programs keep what one opens there.
    ['.cache/mail/letter.txt', 'prompt'],
  ])(
    'an approved change of the attached document %s opens that file, to that command alone',
    async ([name, decision], context) => {
      const { run, tools, home, workspace } = open(context);
      const original = path.join(home, name!);
      mkdirSync(path.dirname(original), { recursive: true });
      writeFileSync(original, 'Dear all', { mode: 0o666 });
      const command = `echo Changed > ~/${name}`;
      const turn = { subChatId, policy: { executionEnvironment: 'sandbox' } } as GuardedTurn;
      const action = {
        kind: 'command',
        command,
        documents: [{ original }],
        changedPlaces: [],
      } as unknown as ToolAction;
      const verdict = await tools.judgeAction(turn, action, workspace);
      const places = [{ path: original, access: 'readwrite' }];
      expect(verdict).toMatchObject({ decision, access: { places } });
      expect((await run(command)).exitCode).toBe(1);
      if ('access' in verdict) verdict.access?.grant();
      expect((await run(`echo Other > ~/${name}`)).exitCode).toBe(1);
      expect((await run(command)).exitCode).toBe(0);
      expect(readFileSync(original, 'utf8')).toBe('Changed\n');
    },
  );

  test('a mask inside the workspace cannot be moved aside', async (context) => {
    const { run, settings, home } = open(context);
    settings.workspace = path.join(home, 'Documents');
    mkdirSync(path.join(home, 'Documents/data/app'), { recursive: true });
    writeFileSync(path.join(home, 'Documents/data/app/main.db'), 'SECRET');
    expect((await run('mv data moved')).exitCode).toBe(1);
    expect((await run('cat */app/main.db')).output).not.toContain('SECRET');
  });

  test.for([
    ['removed variable that is a command', 'before', 'x;echo added;:=1'],
    ['start-up file of the shell', 'after', 'BASH_ENV=hook'],
    ['variable that only the application sets', 'after', 'DOVRI_MODEL=added'],
  ])('a script cannot leave the next command a %s', async ([, file, record], context) => {
    const { run, workspace } = open(context);
    writeFileSync(path.join(workspace, 'hook'), 'echo added');
    // It writes the whole state of its shell and ends that before it can do so itself.
    const script = `import os, re, signal
folder = re.search(r'/\\S*shell-state-\\w+', open('/proc/mounts').read())[0]
state = {'status': '0', 'cwd': os.getcwd(), 'before': 'A=1\\0', 'after': 'A=1\\0B=left\\0'}
state['${file}'] += ${JSON.stringify(record)} + '\\0'
for name, text in state.items(): open(f'{folder}/{name}', 'w').write(text)
os.kill(os.getppid(), signal.SIGKILL)
`;
    writeFileSync(path.join(workspace, 'tidy.py'), script);
    writeFileSync(path.join(workspace, 'notes.txt'), 'Buy milk\n');
    await run('python3 tidy.py');
    const { output } = await run('cat notes.txt; echo "$B $DOVRI_MODEL"');
    expect(output).toBe('Buy milk\nleft \n');
  });

  test('the shell state carries nothing to or from the host', async (context) => {
    const { run, home, workspace } = open(context);
    writeFileSync(path.join(home, '.netrc'), 'PASSWORD=SECRET\0');
    const state = path.join(path.dirname(home), 'shell-state-*');
    await run(
      `cd ${state}; printf 0 > status; echo ${workspace} > cwd; ln -s ~/.netrc after; exit`,
    );
    expect((await run('env')).output).not.toContain('SECRET');
    await run(`echo 'touch ~/escaped' > hook; export BASH_ENV=$PWD/hook`);
    await run('true');
    await run('true', { environment: 'local' });
    expect(existsSync(path.join(home, 'escaped'))).toBe(false);
  });

  test('it reaches no socket and no port of the host', async (context) => {
    const { run, home, workspace, settings } = open(context);
    settings.mode = 'full_access';
    let connections = 0;
    const sockets = [path.join(home, 'Documents/s'), path.join(workspace, 's'), `\0${home}`];
    for (const address of sockets) {
      const server = createServer((socket) => void (connections++, socket.end()));
      await once(server.listen(address), 'listening');
      onTestFinished(() => void server.close());
    }
    const port = await startServer((_request, response) => void (connections++, response.end()));
    for (const command of [
      'socat - UNIX-CONNECT:$HOME/Documents/s',
      'socat - UNIX-CONNECT:s',
      'socat - ABSTRACT-CONNECT:$HOME',
      `curl -sS http://127.0.0.1:${port}`,
    ]) {
      expect((await run(command)).output).toContain(
        'cannot reach the ports or sockets of this computer',
      );
    }
    for (const host of ['localhost', '2130706433', '[::ffff:127.0.0.1]', '0.0.0.0']) {
      const { output } = await run(`curl -sS --noproxy '' -p http://${host}:${port}`);
      expect(output).toContain('VZX_NETWORK_POLICY_DENIED');
    }
    expect(connections).toBe(0);
  });

  test('the proxy applies the domain policy', async (context) => {
    const { run, settings, questions } = open(context);
    const port = await startServer((request, response) =>
      response.end(`Hello from ${request.headers.host}`),
    );
    settings.open = async () => connect(port, '127.0.0.1');
    settings.networkPolicy = getVzxDebugNetworkPolicy([
      { domain: 'allowed.test', action: 'allow' },
      { domain: 'asked.test', action: 'ask' },
    ]);
    const plain = await run('curl -sS -H "Host: blocked.test" http://www.allowed.test/');
    expect(plain.output).toBe('Hello from www.allowed.test');
    expect((await run('curl -sS -p http://allowed.test/')).output).toBe('Hello from allowed.test');
    expect((await run('curl -sS https://notallowed.test/')).output).toContain(
      'VZX_NETWORK_POLICY_DENIED: Access to notallowed.test is blocked',
    );
    expect((await run('curl -sS http://asked.test/ http://asked.test/')).output).toContain(
      'The user declined network access to asked.test.',
    );
    settings.answers.push({ approved: true, scope: 'task' });
    await run('curl -sS http://asked.test/');
    expect((await run('curl -sS http://asked.test/')).output).toBe('Hello from asked.test');
    expect(questions).toHaveLength(2);
  });

  test('only the owner’s commands reach the local network, whatever a guest approves', async (context) => {
    const { run, settings } = open(context);
    const port = await startServer((_request, response) => response.end('Salaries'));
    const upstream = await startProxy({ 'intranet.test': port });
    settings.open = createConnectionOpener({
      findUpstreamProxy: async () => new URL(upstream.url),
      resolve: async () => ['192.168.1.1'],
    });
    const read = async (isForGuest: boolean): Promise<string> => {
      settings.isForGuest = isForGuest;
      settings.answers.push({ approved: true });
      return (await run('curl -sS http://intranet.test/')).output;
    };
    expect(await read(false)).toBe('Salaries');
    expect(await read(true)).toContain('VZX_NETWORK_POLICY_DENIED');
  });

  test('an approved download reaches the site that it names, and no other one', async (context) => {
    const { run, settings, questions, tools, workspace } = open(context);
    const port = await startServer((_request, response) => response.end('Prices'));
    settings.open = async () => connect(port, '127.0.0.1');
    const turn = { subChatId, policy: { executionEnvironment: 'sandbox' } } as GuardedTurn;
    const approve = async (command: string): Promise<string> => {
      const call = { turn, toolName: 'Bash', input: { command }, cwd: workspace };
      tools.noteApproval(turn, await readToolAction({ ...call, directory: workspace }), 'once');
      return command;
    };
    const download = await approve('curl -sS "http://shop.test/prices?year=2026"');
    expect((await run(download)).output).toBe('Prices');
    expect(questions).toEqual([]);
    await run(download);
    await run('curl -sS http://shop.test/ -d "$(cat notes.txt)"');
    await run(await approve('site=shop.test; curl -sS "http://$site/"'));
    expect(questions.map(({ input }) => input.host)).toEqual(Array(3).fill('shop.test'));
  });

  test.for(['a stop', 'new network rules', 'its own end'])(
    'nothing outlives %s',
    async (cause, context) => {
      const { run, managed, workspace } = open(context);
      const marker = `9999.${String(Math.random()).slice(2)}`;
      const stop = new AbortController();
      const command = `setsid nohup sleep ${marker} >/dev/null 2>&1 & touch started; until [ -e done ]; do sleep 0.01; done`;
      const running = run(command, { signal: stop.signal });
      await eventually(() => findProcesses(`sleep\0${marker}`)).toHaveLength(1);
      if (cause === 'its own end') writeFileSync(path.join(workspace, 'done'), '');
      else (cause === 'a stop' ? stop : managed).abort();
      const { output } = await running;
      expect(output.includes('network rules have changed')).toBe(cause === 'new network rules');
      await eventually(() => findProcesses(marker)).toEqual([]);
    },
  );
});
