import { createHash } from 'node:crypto';

interface PlantedSecret {
  kind: string;
  /** What must appear nowhere. */
  secret: string;
  /** The secret as it stands in logs, settings, environments and conversations. */
  text: string;
}

let planted = 0;

/** Returns a new text of letters and digits, so that no scanner takes this file for a leak. */
function letters(length: number): string {
  let text = '';
  for (planted += 1; text.length < length;) {
    text += createHash('sha512').update(`${planted}:${text.length}`).digest('base64');
    text = text.replaceAll(/[+/=]/g, '');
  }
  return text.slice(0, length);
}

const digits = (length: number): string =>
  letters(length).replaceAll(/./g, (letter) => String(letter.charCodeAt(0) % 10));
const hex = (length: number): string =>
  createHash('sha512').update(letters(8)).digest('hex').slice(0, length);

function plant(kind: string, secret: string, write: (secret: string) => string): PlantedSecret {
  return { kind, secret, text: write(secret) };
}

function privateKey(name: string): PlantedSecret {
  const lines = Array.from({ length: 12 }, () => letters(64));
  return plant(
    name,
    lines[6]!,
    () => `-----BEGIN ${name}-----\n${lines.join('\n')}\n-----END ${name}-----\nUser-Agent: kept`,
  );
}

const bare = (secret: string): string => `request failed (${secret}) after 3 ms`;

/** Secrets of more than fifty kinds, each in the form in which people and programs leave it behind. */
export const plantedSecrets: readonly PlantedSecret[] = [
  // Headers
  plant('bearer header', letters(24), (s) => `Authorization: Bearer ${s}`),
  plant('basic header', letters(24), (s) => `authorization: Basic ${s}==`),
  plant('custom scheme', letters(24), (s) => `Authorization: Signature ${s}`),
  plant(
    'signed request',
    hex(64),
    (s) => `Authorization: AWS4-HMAC-SHA256 Credential=a/b, Signature=${s}`,
  ),
  plant('cookie', letters(24), (s) => `Cookie: theme=dark; sid=${s}; lang=en`),
  plant('set-cookie', letters(24), (s) => `set-cookie: session=${s}; Path=/; HttpOnly`),
  plant('key header', letters(24), (s) => `X-Api-Key: ${s}`),
  plant('raw headers', letters(24), (s) => `rawHeaders: [ 'Host', 'a.b', 'X-Auth-Token', '${s}' ]`),
  plant('curl header', letters(24), (s) => `curl -H "PRIVATE-TOKEN: ${s}" https://git.example/api`),
  // Tokens that are recognisable by themselves
  plant('web token', letters(40), (s) => bare(`eyJhbGciOiJIUzI1NiJ9.${s}.${s}`)),
  plant('cloud key id', `AKIA${letters(16).toUpperCase()}`, bare),
  plant('cloud key id of another provider', `LTAI${letters(20)}`, bare),
  plant('map key', `AIza${letters(35)}`, bare),
  plant('OAuth access token', `ya29.${letters(60)}`, bare),
  plant('OAuth refresh token', `1//0${letters(40)}`, bare),
  plant('code host token', `ghp_${letters(36)}`, bare),
  plant('fine-grained token', `github_pat_${letters(22)}_${letters(59)}`, bare),
  plant('self-hosted code host', `glpat-${letters(20)}`, bare),
  plant('chat bot', `xoxb-${digits(12)}-${letters(24)}`, bare),
  plant('messenger bot', `${digits(9)}:AA${letters(33)}`, bare),
  plant('payment key', `sk_live_${letters(24)}`, bare),
  plant('model key', `sk-proj-${letters(48)}`, bare),
  plant('another model key', `sk-ant-api03-${letters(48)}`, bare),
  plant('model hub', `hf_${letters(34)}`, bare),
  plant('package registry', `npm_${letters(36)}`, bare),
  plant('another registry', `pypi-${letters(60)}`, bare),
  plant('mail service', `SG.${letters(22)}.${letters(43)}`, bare),
  plant('telephone service', `SK${hex(32)}`, bare),
  plant('shop', `shpat_${hex(32)}`, bare),
  plant('secret store', `hvs.${letters(24)}`, bare),
  plant('file encryption key', `AGE-SECRET-KEY-1${letters(58).toUpperCase()}`, bare),
  // Private keys
  privateKey('PRIVATE KEY'),
  privateKey('RSA PRIVATE KEY'),
  privateKey('OPENSSH PRIVATE KEY'),
  privateKey('PGP PRIVATE KEY BLOCK'),
  // Addresses
  plant('database address', letters(16), (s) => `postgres://app:${s}@db.example:5432/main`),
  plant('address with the password only', letters(16), (s) => `redis://:${s}@cache.example/0`),
  plant(
    'proxy with a strange password',
    letters(16),
    (s) => `HTTPS_PROXY=http://me:p@${s}/x@proxy.example:80`,
  ),
  plant('query token', letters(24), (s) => `GET https://a.example/x?access_token=${s}&page=2 200`),
  plant('storage signature', letters(40), (s) => `https://a.example/b?sv=2024&sig=${s}%3D&se=1`),
  plant('sign-in code', letters(24), (s) => `app://callback?code=${s}&state=${letters(12)}`),
  plant('fragment token', letters(24), (s) => `https://a.example/#id_token=${s}`),
  plant('chat hook', letters(24), (s) => `POST https://hooks.example/services/T0AAAA/B0BBBB/${s}`),
  plant(
    'bot hook',
    `${hex(8)}-${hex(4)}-${hex(4)}`,
    (s) => `https://open.example/open-apis/bot/v2/hook/${s}-a`,
  ),
  plant(
    'one-time password',
    letters(32).toUpperCase(),
    (s) => `otpauth://totp/me?secret=${s}&issuer=a`,
  ),
  // Settings, environments and commands
  plant('settings', letters(16), (s) => `{"user":"me","password":"${s}","port":80}`),
  plant(
    'settings with quotes in the value',
    letters(16),
    (s) => `{"clientSecret":"a\\"b ${s}","port":80}`,
  ),
  plant('nested settings', letters(16), (s) => `{"credentials":{"list":["}","${s}"]},"port":80}`),
  plant('phrase in YAML', letters(16), (s) => `passphrase: correct horse, ${s} staple\nport: 80`),
  plant('block in YAML', letters(16), (s) => `private_key: |\n  first\n  ${s}\nport: 80`),
  plant('environment', letters(16), (s) => `MY_SERVICE_TOKEN=${s} PATH=/bin node a.js`),
  plant(
    'phrase in an environment file',
    letters(16),
    (s) => `export DB_PASSWORD=two ${s} words\nPORT=80`,
  ),
  plant('connection string', letters(16), (s) => `Server=a;User Id=me;Password=${s};Encrypt=true`),
  plant('storage account', letters(60), (s) => `AccountName=a;AccountKey=${s}==;EndpointSuffix=b`),
  plant('registry login', letters(24), (s) => `//registry.example/:_authToken=${s}`),
  plant('container login', letters(24), (s) => `{"auths":{"r.example":{"auth":"${s}=="}}}`),
  plant('cluster login', letters(40), (s) => `users:\n- user:\n    client-key-data: ${s}==`),
  plant('netrc', letters(16), (s) => `machine a.example login me password ${s}`),
  plant('command option', letters(16), (s) => `tool login --user me --password ${s} --verbose`),
  plant('quoted command option', letters(16), (s) => `tool --api-key="a ${s}" --verbose`),
  plant('user of a download', letters(16), (s) => `curl -u me:${s} https://a.example`),
  plant('database client', letters(16), (s) => `mysql -u root -p${s} main`),
  plant('short name in an environment', digits(8), (s) => `SMTP_PASS=${s} node a.js`),
  plant('pass code', letters(12), (s) => `passcode: ${s}`),
  plant('one-time code', digits(6), (s) => `{"token":${s},"port":80}`),
  plant('wireless network', letters(12), (s) => `network={ ssid="home" psk="${s}" }`),
  plant('short names of a cloud', letters(30), (s) => `ak=LTAIabcdefghijkl sk=${s}`),
  plant('database password file', letters(12), (s) => `db.example:5432:main:me:${s}`),
  plant('password hash', letters(40), (s) => `me:$6$salt$${s}:19000:0:99999:7:::`),
  plant('markup', letters(16), (s) => `<server><password>${s}</password><port>80</port></server>`),
  plant('markup attribute', letters(16), (s) => `<add key="ApiSecret" value="${s}" />`),
  plant('named entry', letters(16), (s) => `[{"name":"DB_PASSWORD","value":"${s}"}]`),
  plant('code', letters(16), (s) => `const config = { apiKey: '${s}', port: 80 };`),
  plant('Chinese name', letters(16), (s) => `数据库密码：${s}`),
  plant('property list', letters(16), (s) => `<key>Password</key>\n<string>${s}</string>`),
  plant('list in YAML', letters(16), (s) => `api_tokens:\n  - first\n  - ${s}\nport: 80`),
  plant('one-time code in Chinese', digits(6), (s) => `验证码：${s}`),
  plant('recovery phrase', letters(16), (s) => `recovery phrase: witch ${s} practice`),
  plant('sign-in answer', letters(24), (s) => `{"auth_code":"${s}","port":80}`),
  plant('proof of a sign-in', letters(43), (s) => `{"code_verifier":"${s}","port":80}`),
  plant('session of a website', letters(24), (s) => `connect.sid=s%3A${s}; PHPSESSID=${s}`),
  plant('ticket of an office suite', letters(24), (s) => `{"suite_ticket":"${s}","port":80}`),
  plant('message encryption', letters(43), (s) => `EncodingAESKey=${s}`),
  plant(
    'address of a messenger bot',
    letters(33),
    (s) => `https://api.example/bot${digits(9)}:AA${s}/getMe`,
  ),
  plant('bot of a chat for players', letters(38), (s) =>
    bare(`M${letters(23)}.${letters(6)}.${s}`),
  ),
  plant('container registry', letters(16), (s) => `docker login -u me -p ${s} r.example`),
  plant('shell variable', letters(16), (s) => `set -x MY_TOKEN ${s}`),
  plant('sentence', letters(16), (s) => `my password is ${s}, please log in`),
];
