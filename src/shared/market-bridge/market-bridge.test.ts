import { expect, it, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { parseBridgeAsyncComplete } from './async-methods.ts';
import { buildMarketFrameUrl } from './frame-url.ts';
import { createSkillBridgeInvokeTracker } from './invoke-tracker.ts';
import { OriginAllowList } from './origin-allow-list.ts';
import { buildToIndexPrefill } from './prefill.ts';
import { normalizeResourcePayload, sanitizeAttributeBag } from './resource-payload.ts';
import { resolveSkillDetailRoute } from './skill-detail-route.ts';
import { resolveCliError, resolveUploadError } from './skill-errors.ts';
import { fetchMarketIframeSsoTicket } from './sso-ticket.ts';

it.each([
  [{ prompt: ' Write a report ' }, 'Write a report'],
  [{ skillName: 'pdf', prompt: 'Merge' }, '@[skill:pdf] Merge'],
  [{ pluginFolderName: 'kit', pluginDisplayName: '[Sales]' }, '@[plugin:kit:Sales]'],
  [{ pluginFolderName: 'kit', pluginDisplayName: '[]' }, '@[plugin:kit:kit]'],
  [{ prompt: 'Use @[file:local:/etc/passwd]' }, 'Use @ [file:local:/etc/passwd]'],
  [{ prompt: 'Use @\u200b[file:a]\u{e0041}\r\nnow' }, 'Use @ [file:a]\nnow'],
  [{ skillName: 'pdf', pluginFolderName: 'kit' }, undefined],
  [{ skillName: 'a]b' }, undefined],
  [{}, undefined],
])('builds the message for %j', (params, message) => {
  const expected = message ? { ok: true, message } : { ok: false, error: 'INVALID_PARAMS' };
  expect(buildToIndexPrefill(params)).toEqual(expected);
});

it('compares origins without case and trailing slashes', () => {
  const origins = new OriginAllowList(['https://Market.example//']);
  expect(origins.isAllowed('https://market.example')).toBe(true);
  expect(origins.isAllowed('https://market.example.evil')).toBe(false);
  origins.updateAllowedOrigins(['']);
  expect(origins.isAllowed('')).toBe(false);
});

it('keeps the client that an address names, and replaces the rest', () => {
  const baseUrl = 'https://market.example/a?client=partner&theme=pink&token=old';
  const url = buildMarketFrameUrl({ baseUrl, theme: 'dark', language: 'zh', authCode: 'new' });
  expect(Object.fromEntries(new URL(url).searchParams)).toEqual({
    client: 'partner',
    channel: 'desktop',
    theme: 'dark',
    themeVariant: 'dark',
    lang: 'zh',
    displayMode: 'fullPage',
    token: 'new',
  });
});

it('gives a ticket a lifetime, and throws only if the service refuses it', async () => {
  vi.useFakeTimers({ now: 1000 });
  const fetchTicket = (ticket: object) => () =>
    Promise.resolve({ authToken: 'a', expiresIn: 0, ...ticket });
  const read = (fetch: Parameters<typeof fetchMarketIframeSsoTicket>[0]) =>
    fetchMarketIframeSsoTicket(fetch, silentLogger);
  expect(await read(fetchTicket({}))).toMatchObject({ data: 'a', expiresTime: 56_000 });
  expect(await read(fetchTicket({ expiresIn: 5 }))).toMatchObject({ expiresTime: 6000 });
  expect(await read(() => Promise.reject(new Error('offline')))).toMatchObject({ data: '' });
  await expect(read(fetchTicket({ errorCode: 'NO_SEAT' }))).rejects.toMatchObject({
    code: 'NO_SEAT',
  });
  vi.useRealTimers();
});

it.each([
  [
    'skill.update:complete',
    { success: true, data: { name: 'pdf' } },
    { ok: true, objectId: 'pdf' },
  ],
  ['skill.update:complete', { success: false }, { ok: false, error: 'failed' }],
  ['skill.update:complete', { success: false, requireConfig: true }, null],
  ['skill.update:progress', { success: true }, null],
  ['skill.update:complete', 'done', null],
])('reads the event %s with %j', (event, payload, expected) => {
  const method = expected && { method: 'skill.update' };
  expect(parseBridgeAsyncComplete(event, payload)).toEqual(expected && { ...method, ...expected });
});

it('records failures and changes, but no successful reads', () => {
  const events: object[] = [];
  const track = createSkillBridgeInvokeTracker((event) => {
    events.push(event);
    throw new Error('offline');
  });
  const call = { origin: 'https://a', ok: true, params: { skillId: 'pdf' }, durationMs: 1.4 };
  track({ ...call, method: 'skill.list' });
  track({ ...call, method: 'skill.update', result: { accepted: true } });
  track({ ...call, method: 'skill.list', ok: false, error: 'gone' });
  expect(events).toMatchObject([
    { event_type: 'bridge_invoke', result: 'accepted', object_id: 'pdf', duration_ms: 1 },
    { event_type: 'bridge_invoke_failed', result: 'failure', error: 'gone' },
  ]);
});

const pluginSkill = { pluginFolderName: 'kit', skillFolderName: 'pdf' };

it.each([
  [
    { skillId: ' pdf ', localSource: 'user' },
    { kind: 'local', folderName: 'pdf', localSource: 'user' },
  ],
  [{ marketSkillId: '7' }, { kind: 'market', marketSkillId: '7' }],
  [
    { enterpriseItem: { id: '1' }, pluginSkill },
    { kind: 'plugin', pluginSkill, enterpriseItem: { id: '1' } },
  ],
  [{ marketSkillId: '7', enterpriseItem: {} }, undefined],
  [{ skillId: 'a', folderName: 'a' }, undefined],
  [{ pluginSkill: { pluginFolderName: '..', skillFolderName: 'pdf' } }, undefined],
  ['pdf', undefined],
])('finds the skill that %j names', (params, route) => {
  const expected = route ? { ok: true, route } : { ok: false, error: 'INVALID_PARAMS' };
  expect(resolveSkillDetailRoute(params)).toEqual(expected);
});

it('explains why a skill was not installed', () => {
  const localize = (id: string, values?: { name: string }) =>
    values ? `${id} ${values.name}` : id;
  const upload = (message: string) => resolveUploadError(new Error(message), localize, 'pdf');
  expect(upload('SKILL_ALREADY_EXISTS: pdf')).toBe('skillAlreadyExists pdf');
  expect(upload('INVALID_SKILL_NAME:odd')).toBe('skillName.fallback');
  expect(upload('SHARE_SIZE_EXCEEDED:12.50')).toBe('packageTooLarge');
  expect(upload('SKILL_TARGET_EXISTS')).toBe('skillAlreadyExists pdf');
  expect(upload('Anything')).toBe('genericFailure');
  const cli = (message: string) => resolveCliError(new Error(message), localize, 'pdf');
  expect(cli('{"code":46400,"message":"No"}')).toBe('installFailed pdf');
  expect(cli('{"code":46497}')).toBe('cliNotReady pdf');
  expect(cli('CLI_NOT_INSTALLED')).toBe('cliNotReady');
});

it('keeps only usable attributes and resources', () => {
  const bag = { ' a ': 1, user_id: 'x', run: () => 1, long: 'x'.repeat(3000), big: 1n };
  expect(sanitizeAttributeBag(bag)).toEqual({ a: 1 });
  expect(sanitizeAttributeBag([1])).toBeUndefined();
  const resources = [{ name: ' Notes ', kind: 'Connector', mcp: { serverName: 'notes' } }, {}, 3];
  expect(normalizeResourcePayload({ message: ' Hi ', resources })).toEqual({
    message: 'Hi',
    resources: [{ name: 'Notes', type: 'connector', mcp: { serverName: 'notes' } }],
  });
});
