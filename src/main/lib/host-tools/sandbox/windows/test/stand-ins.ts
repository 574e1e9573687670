/**
 * Stands in for the runner. It sends the frames in "frames.json" one by one, records the answers, and runs the
 * command unconfined. The file "logon-fails" makes it fail to start, and "hangs" keeps it from ending.
 */
export const runnerStandIn = `#!${process.execPath}
const fs = require('node:fs');
const at = (name) => require('node:path').join(__dirname, name);
const read = (length) => {
  const bytes = Buffer.alloc(length);
  for (let done = 0; done < length; ) done += fs.readSync(0, bytes, done, length - done);
  return bytes;
};
const receive = () => JSON.parse(read(read(4).readUInt32LE()));
const send = (frame) => {
  const payload = Buffer.from(JSON.stringify(frame));
  fs.writeSync(3, Buffer.from(Uint32Array.of(payload.length).buffer));
  fs.writeSync(3, payload);
};
const config = receive();
if (fs.existsSync(at('logon-fails'))) {
  const failure = { stage: 'logon', reason: 'bad password', commandStarted: false, win32Code: 1326, imagePath: null };
  send({ type: 'startup_failure', failure });
  process.exit(1);
}
const answers = (fs.existsSync(at('frames.json')) ? require(at('frames.json')) : []).map((frame) => {
  send(frame);
  const answer = receive();
  if (answer.decision === 'deny' && frame.path) send({ ...frame, type: 'access_event', result: 'denied' });
  return answer;
});
fs.writeFileSync(at('record.json'), JSON.stringify({ config, answers, env: process.env }));
if (fs.existsSync(at('hangs'))) setInterval(() => {}, 1000);
else {
  const env = Object.fromEntries(config.process.env.map((entry) => entry.split(/=(.*)/s, 2)));
  const [bash, ...args] = process.argv.slice(4);
  const options = { cwd: config.process.cwd, env, stdio: ['ignore', 1, 2] };
  process.exitCode = require('node:child_process').spawnSync(bash, args, options).status;
}
`;

/** Stands in for the host preparation program. It reports "status.json", and logs everything else to "calls". */
export const hostPreparationStandIn = `#!/bin/sh
PATH=/usr/bin:/bin; cd "$(dirname "$0")"
[ "$1" = status ] && exec cat status.json
echo "$1 $4" >> calls
[ -e install-fails ] && exit 1
rm -f logon-fails
echo '{"backend":"restricted-user","ready":true}' > status.json
`;

/** Holds the least that passes as a Windows program. */
export const programImage = Buffer.from(`MZ${'\0'.repeat(58)}\x40\0\0\0PE\0\0`, 'latin1');
