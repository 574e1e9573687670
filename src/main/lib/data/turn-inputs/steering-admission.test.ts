import { expect, test } from 'vitest';
import { getTurnInputSteeringBlockReason, type SteeringFacts } from './steering-admission.ts';

const free: SteeringFacts = {
  featureEnabled: true,
  source: 'desktop',
  deliveryPolicy: 'session-default',
  intent: 'steer',
  blockedByPause: false,
  runtimeReady: true,
  currentSource: 'desktop',
  hasPendingInteraction: false,
};

test.each<[string | undefined, Partial<SteeringFacts>]>([
  [undefined, {}],
  [undefined, { source: 'nkapp', deliveryPolicy: 'running-turn' }],
  ['feature_disabled', { featureEnabled: false, source: 'im' }],
  ['source_queue_only', { source: 'im', intent: 'default' }],
  ['source_queue_only', { deliveryPolicy: 'own-turn' }],
  ['default_queue_mode', { intent: 'default', runtimeReady: false }],
  ['queue_paused', { blockedByPause: true, runtimeReady: false }],
  ['assistant_not_ready', { runtimeReady: false, currentSource: 'im' }],
  ['cross_channel_turn', { currentSource: 'im', hasChannelBinding: true }],
  ['cross_channel_turn', { remoteControlAttached: true }],
  ['other_requester', { hasOtherRequester: true, hasChannelBinding: true }],
  ['channel_binding', { hasChannelBinding: true, hasPendingInteraction: true }],
  ['interaction_pending', { hasPendingInteraction: true, hiddenControlCommand: true }],
  ['control_command_idle_only', { hiddenControlCommand: true }],
])('%s, the first reason that applies', (reason, facts) => {
  expect(getTurnInputSteeringBlockReason({ ...free, ...facts })).toBe(reason);
});
