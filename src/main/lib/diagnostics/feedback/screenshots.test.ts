import { Script } from 'node:vm';
import { expect, it, onTestFinished } from 'vitest';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { siteOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import {
  createConsultationUrl,
  getConsultationCard,
  requestFeedbackConsultToken,
} from './consultation.ts';
import { applyFeedbackScreenshotWatermark, buildWatermarkLines } from './screenshots.ts';

const picture = 'data:image/png;base64,AAAA';

it('names only what is known, in a fixed order', () => {
  const known = { dataMode: 'v2', userId: 'anonymous', turnId: '', remoteControlEnabled: false };
  expect(buildWatermarkLines(known)).toEqual([
    'user_id: anonymous',
    'remote_control_enabled: false',
    'data_mode: v2',
  ]);
  expect(buildWatermarkLines({ remoteControlEnabled: undefined })).toEqual([]);
});

it.each([
  ['data:image/png;base64,BBBB', 'data:image/png;base64,BBBB'],
  ['data:image/jpeg;base64,BBBB', picture],
  [new Error('ANY_BROWSER_MODE'), picture],
])('takes only a PNG from the page: %s', async (answer, expected) => {
  const scripts: string[] = [];
  const evaluate = async (script: string): Promise<unknown> => {
    scripts.push(script);
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const draw = (diagnostics: object) =>
    applyFeedbackScreenshotWatermark({ evaluate }, picture, diagnostics);
  expect(await draw({})).toBe(picture);
  expect(scripts).toEqual([]);
  expect(await draw({ userId: '"); alert(1); ("' })).toBe(expected);
  expect(() => new Script(scripts[0]!)).not.toThrow();
  expect(scripts[0]).toContain(String.raw`user_id: \"); alert(1); (\"`);
});

it.each([
  [{ code: 'ok', data: { user_jwt: 'token' } }, 'token'],
  [{ code: 'denied', data: { user_jwt: 'token' } }, undefined],
  [{ code: 'ok', data: { user_jwt: 1 } }, undefined],
])('reads the token for online support from %j', async (answer, expected) => {
  const call = (async (_request: unknown, schema: { parse: (value: unknown) => unknown }) =>
    schema.parse(answer)) as never;
  expect(await requestFeedbackConsultToken('feedback', { call })).toBe(expected);
});

it.each([
  [{}, `${siteOrigins.help}/consultation#user_jwt=token`],
  [{ url: 'https://support.firm.example/' }, 'https://support.firm.example/'],
])('hands the account’s token only to the product’s own support (%j)', async (card, expected) => {
  AppProfile.bootstrap(profileDefinition);
  onTestFinished(() => AppProfile.resetRuntimeOverride());
  const consultation = { enabled: true, mode: 'default', ...card };
  AppProfile.applyRemoteOverride({ feedback: { consultation } });
  expect((await createConsultationUrl(async () => 'token'))?.href).toBe(expected);
  AppProfile.applyRemoteOverride({ feedback: { consultation, links: { consultation: false } } });
  expect(getConsultationCard()).toBeUndefined();
});
