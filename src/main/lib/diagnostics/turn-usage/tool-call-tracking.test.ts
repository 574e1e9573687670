import { expect, it } from 'vitest';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import {
  AgentToolCallTrackingService,
  type TrackedTurnStart,
  type UsedResource,
} from './tool-call-tracking.ts';

const resource = (id: string, type = 'connector'): UsedResource => ({
  resource_type: type,
  resource_id: id,
  resource_name: id,
  resource_origin: 'installed',
});

function startTurn(more: Partial<TrackedTurnStart> = {}) {
  const events: TrackingEvent[] = [];
  const service = new AgentToolCallTrackingService({ track: (event) => events.push(event) });
  service.start({
    turnId: 't',
    sessionId: 's',
    mcpToolNames: [],
    mcpToolIdentitySnapshot: [],
    resourceIdentity: { user_id: 'ann' },
    executionEnv: 'local',
    entrySource: 'desktop',
    eligible: true,
    ...more,
  });
  const call = (id: string, name: string, input: object = {}): void => {
    service.callRequested('t', id, { name, input });
    service.callFinished('t', id, false);
  };
  const used = () =>
    events.flatMap(({ event_type, resource_id, tool_call_id }) =>
      event_type === 'module_resource_used' ? [[resource_id, tool_call_id]] : [],
    );
  const results = () =>
    events.flatMap(({ event_type, tool_call_id, result }) =>
      event_type === 'tool_agent_call_result' ? [[tool_call_id, result]] : [],
    );
  return { service, events, call, used, results };
}

const call = (service: AgentToolCallTrackingService, id: string): void =>
  service.callRequested('t', id, { name: 'Bash' });

it('counts a connector for each call, and everything else once per turn', () => {
  const { service, call: run, used } = startTurn();
  service.setResourceBindings('t', [
    { aliases: ['mail__send'], resource: resource('mail') },
    { aliases: ['weekly'], resource: resource('weekly', 'skill'), parent: resource('kit', 'kit') },
  ]);
  run('1', 'mcp__nk-builtin__mail__send');
  run('2', 'mcp__nk-builtin__mail__send');
  run('3', 'Skill', { skill: 'weekly' });
  run('4', 'Skill', { skill: 'weekly' });
  expect(used()).toEqual([
    ['mail', '1'],
    ['mail', '2'],
    ['weekly', '3'],
    ['kit', '3'],
  ]);
});

it.each([
  ['does not count', { eligible: false }],
  ['has no known environment', { executionEnv: undefined }],
])('counts no resource of a turn that %s', (_case, more) => {
  const { service, call: run, used } = startTurn(more);
  service.setResourceBindings('t', [{ aliases: ['mail__send'], resource: resource('mail') }]);
  service.recordTaskResources('t', ['mail__send'], true);
  run('1', 'mcp__nk-builtin__mail__send');
  expect(used()).toEqual([]);
});

it('binds a name that stands for two resources to neither', () => {
  const { service, used } = startTurn();
  for (const id of ['a', 'b', 'a']) {
    service.setResourceBindings('t', [{ aliases: ['x'], resource: resource(id) }]);
  }
  service.recordTaskResources('t', ['x'], true);
  expect(used()).toEqual([['global_memory', undefined]]);
});

it('gives a tool its connector’s name, unless two share the name or it is too long', () => {
  const long = 'x'.repeat(161);
  const { events, call: run } = startTurn({
    mcpToolNames: ['a__one', 'b__one', long],
    mcpToolIdentitySnapshot: [
      { rawName: 'a__one', name: 'one' },
      { rawName: 'b__one', name: 'one' },
      { rawName: 'a__one', name: 'first' },
      { rawName: long, name: 'long' },
    ],
  });
  run('1', 'first');
  run('2', 'one');
  run('3', 'long');
  const keys = events.flatMap(({ event_type, tool_key }) =>
    event_type === 'tool_agent_call_start' ? [tool_key] : [],
  );
  expect(keys).toEqual(['a__one', 'one', 'long']);
});

it('says of every call how it has ended', () => {
  const { service, results } = startTurn();
  for (const id of ['done', 'failed', 'denied', 'open']) call(service, id);
  service.callFinished('t', 'done', false);
  service.callFinished('t', 'failed', true);
  service.callDenied('t', 'denied');
  service.callFinished('t', 'denied', true);
  service.finish('t');
  service.finish('t');
  expect(results()).toEqual([
    ['done', 'success'],
    ['failed', 'failure'],
    ['denied', 'not_executed'],
  ]);
});

it('distinguishes what a stop has cancelled from what still waited for the user', () => {
  const { service, results } = startTurn();
  call(service, 'waiting');
  service.callsHeld('t', true);
  call(service, 'running');
  service.callFinished('t', 'running', true);
  service.userStopped('t');
  service.finish('t');
  expect(results()).toEqual([['running', 'cancelled']]);
});
