// Stands for the launcher of the low-code platform's tool. The user's confirmation is a file named "confirmed".
import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

const { RUZIDEDID_AUTH_DIR: directory, RUZIDEDID_ACCESS_TOKEN: token } = process.env;
const args = process.argv.slice(2);
const account = path.join(directory, 'account');
const callback = 'http://127.0.0.1:4000/oauth/callback';

if (args[0] !== 'login' && args[1] !== 'publish') {
  console.log(JSON.stringify({ args, token }));
} else if (args.includes('--check')) {
  const isSignedIn = existsSync(account);
  console.log('Checking the sign-in …');
  console.log(
    JSON.stringify({ ok: isSignedIn, can_auto_use: true, status: isSignedIn ? 'ok' : 'expired' }),
  );
  process.exitCode = isSignedIn ? 0 : 1;
} else if (args.includes('--exchange-ticket')) {
  writeFileSync(account, args[args.indexOf('--exchange-ticket') + 1]);
} else {
  const query = new URLSearchParams({ client_id: 'felto', state: '1', redirect_uri: callback });
  const page = `https://login.tamblo.test/oauth2/auth?${query}`;
  console.error(`Ignored: https://login.example.com/oauth2/auth?${query}`);
  process.stderr.write(page.slice(0, 20));
  await delay(50);
  console.error(page.slice(20));
  while (!existsSync(path.join(directory, 'confirmed'))) await delay(20);
  writeFileSync(account, 'from the page');
}
