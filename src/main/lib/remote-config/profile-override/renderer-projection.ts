import type { ProfileRuntime } from '#shared/profile/runtime-schema.ts';

type Agent = NonNullable<ProfileRuntime['agent']>;

/** Returns the override without what pages must not see: hooks, gateways and the rules that detect secrets. */
export function createRendererSafeProjection(override: ProfileRuntime): ProfileRuntime {
  const { cloudTasks: _cloudTasks, agent = {}, ...rest } = override;
  const { hooks: _hooks, modelGateway: _modelGateway, ...visible } = agent;
  return Object.keys(visible).length === 0
    ? rest
    : { ...rest, agent: withoutDetectionRules(visible) };
}

function withoutDetectionRules(agent: Agent): Agent {
  const protection = agent.policy?.globalProtection;
  if (typeof protection?.sensitiveDataDetection !== 'object') return agent;
  const {
    rules: _rules,
    prefilter: _prefilter,
    filter: _filter,
    ...sensitiveDataDetection
  } = protection.sensitiveDataDetection;
  const globalProtection = { ...protection, sensitiveDataDetection };
  return { ...agent, policy: { ...agent.policy, globalProtection } };
}
