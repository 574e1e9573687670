#!/usr/bin/env node
// Stands for Lark's own tool, which cannot be downloaded in tests. The user confirms with a file that names the account.
import { appendFileSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

const directory = process.env.LARKSUITE_CLI_CONFIG_DIR;
const keychain = path.join(directory, '../keychain');
const stateFile = path.join(directory, 'state.json');
const state = existsSync(stateFile) ? JSON.parse(readFileSync(stateFile, 'utf8')) : {};
const save = (change) => writeFileSync(stateFile, JSON.stringify({ ...state, ...change }));
const fail = (exitCode, error) => {
  console.error(JSON.stringify({ ok: false, error }, null, 2));
  process.exit(exitCode);
};
const isDryRunOption = (arg) => arg.startsWith('--dry-run=');
const isDryRun = process.argv.findLast(isDryRunOption) === '--dry-run=true';
const args = process.argv.slice(2).filter((arg) => !isDryRunOption(arg));

async function waitForUser(page) {
  console.error(`Open this page:\n  https://open.feishu.cn/${page}?code=1&lang=en\n`);
  const confirmation = path.join(directory, 'confirmed');
  while (!existsSync(confirmation)) await delay(20);
  const account = readFileSync(confirmation, 'utf8');
  rmSync(confirmation);
  return account;
}

switch (args.slice(0, 2).join(' ')) {
  case 'auth status': {
    if (!state.appId) fail(3, { type: 'config', message: 'not configured' });
    const { appId, openId } = state;
    const user = { available: Boolean(openId), openId, userName: 'Ann' };
    const identity = openId ? 'user' : 'bot';
    console.log(
      JSON.stringify({ appId, brand: 'feishu', identity, identities: { user } }, null, 2),
    );
    break;
  }
  case 'config init':
    await waitForUser('app');
    save({ appId: 'cli_1' });
    break;
  case 'auth login': {
    const openId = await waitForUser('login');
    writeFileSync(keychain, 'token');
    save({ openId, scope: args.includes('--scope') ? args.at(-1) : undefined });
    break;
  }
  case 'auth logout':
    if (existsSync(path.join(directory, 'offline')))
      fail(4, { type: 'network', message: 'offline' });
    rmSync(keychain, { force: true });
    save({ openId: undefined });
    break;
  case 'im send': {
    if (!isDryRun) appendFileSync(path.join(directory, 'attempts'), '.');
    // A refusal names only what the first request needs.
    const needed = isDryRun ? ['im:message', 'im:chat'] : ['im:message'];
    const missing = { type: 'authorization', message: 'denied', missing_scopes: needed };
    if (state.scope !== 'im:message im:chat') fail(3, missing);
    console.log(JSON.stringify({ ok: true, args, variables: Object.keys(process.env) }));
    break;
  }
  case 'docs read':
    fail(3, { type: 'authorization', message: 'Needs scope: docs:read' });
    break;
  default:
    fail(2, { type: 'validation', message: `unknown command ${args.join(' ')}` });
}
