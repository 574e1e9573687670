#!/usr/bin/env node
// Stands for the workspace's own tool. The user's confirmation of a sign-in is a file named "confirmed".
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

const { KPW_CONFIG_DIR: directory = '.', KPW_ACCESS_TOKEN: token, KPW_GRANT_TYPE } = process.env;
const accountFile = path.join(directory, 'account');
const isSignedIn = token ? token !== 'stale' : existsSync(accountFile);
const args = process.argv.slice(2);
const print = (answer) => console.log(JSON.stringify(answer));
const fail = (exit_code, type) => {
  print({ ok: false, outcome: 'failure', error: { exit_code, type, message: type } });
  process.exit(exit_code);
};

switch (args.slice(0, 2).join(' ')) {
  case 'auth status':
    print({ authenticated: isSignedIn, userName: 'Ann', corpName: 'Acme' });
    process.exit();
  case 'auth login': {
    console.error(
      `Open ${args.includes('--elsewhere') ? 'https://example.com' : 'https://login.tamblo.test/oauth2/auth?code=1'}\n`,
    );
    const confirmation = path.join(directory, 'confirmed');
    while (!existsSync(confirmation)) await delay(20);
    rmSync(confirmation);
    writeFileSync(accountFile, '');
    process.exit();
  }
  case 'auth logout':
    rmSync(accountFile, { force: true });
    process.exit();
}
if (!isSignedIn) fail(3, 'auth');
switch (args.slice(0, 2).join(' ')) {
  case 'contact user': {
    const depts = [{ deptName: 'Sales' }];
    const employee = { corpId: 'acme', userId: 'ann', orgUserName: 'Ann', orgName: 'Acme', depts };
    console.log('emulator: meaningless REX prefix used');
    print({ result: [{ orgEmployeeModel: employee }] });
    break;
  }
  case 'doc delete': {
    if (KPW_GRANT_TYPE) {
      print({ deleted: args[2], grant: KPW_GRANT_TYPE });
      break;
    }
    const data = {
      requiredScopes: [{ scope: 'doc:delete', displayName: 'Delete documents' }],
      authRequestId: 'r1',
      grantOptions: ['permanent', 'once'],
    };
    console.error(`warning\n未知授权状态: ${JSON.stringify({ code: 'PAT_HIGH_RISK', data })}`);
    process.exit(4);
    break;
  }
  default:
    console.error(`used ${token}, --token abc`);
    print({
      args,
      token,
      input: args.includes('-') ? readFileSync(0, 'utf8') : undefined,
      variables: Object.keys(process.env).filter((name) => name.startsWith('KPW_')),
    });
}
