/** The settings of an organisation's robot, as far as the rules need them. */
export interface CorpRobot {
  brandId: string;
  clientId: string;
}

interface ChatRewriteInput {
  /** The brand of the signed-in organisation. */
  brandId?: string;
  corpConfig?: CorpRobot;
  /** The brand for which the chats were already moved. */
  doneBrandId?: string;
  /** Whether the channel "tamblo" still has settings of its own. */
  openConfigExists: boolean;
  sessions: readonly { chatId: string; robotCode?: string }[];
}

export interface ChatRewritePlan {
  status:
    | 'planned'
    | 'skipped-no-brand'
    | 'skipped-no-corp-config'
    | 'skipped-brand-mismatch'
    | 'skipped-already-done';
  rewriteChatIds: string[];
  counts: {
    /** Chats that name the organisation's robot. */
    tier1: number;
    /** Chats that name no robot and can belong to no other. */
    tier2: number;
    skippedOrphanRobotCode: number;
    skippedNoRobotCodeOpenConfig: number;
  };
}

interface PairingRewriteInput {
  brandHit: boolean;
  corpClientId?: string;
  rows: readonly { pairingId: string; robotId: string; bindingKey: string }[];
  /** The keys of the pairings that "corp-tamblo" already has, from `occupiedKey`. */
  corpOccupiedKeys: ReadonlySet<string>;
}

export interface PairingRewritePlan {
  status: 'planned' | 'skipped-no-brand' | 'skipped-no-corp-config';
  rewritePairingIds: string[];
  deletePairingIds: string[];
  skippedOrphanRobotId: number;
}

export function occupiedKey(robotId: string, bindingKey: string): string {
  return JSON.stringify([robotId, bindingKey]);
}

/** Selects the chats of "tamblo" that belong to the organisation's robot. */
export function planLegacyTambloRewrite(input: ChatRewriteInput): ChatRewritePlan {
  const { corpConfig, openConfigExists, sessions } = input;
  const counts: ChatRewritePlan['counts'] = {
    tier1: 0,
    tier2: 0,
    skippedOrphanRobotCode: 0,
    skippedNoRobotCodeOpenConfig: 0,
  };
  const obstacle = findObstacle(input);
  if (obstacle) return { status: obstacle, rewriteChatIds: [], counts };

  const classify = (robotCode: string): keyof typeof counts => {
    if (robotCode) return robotCode === corpConfig?.clientId ? 'tier1' : 'skippedOrphanRobotCode';
    return openConfigExists ? 'skippedNoRobotCodeOpenConfig' : 'tier2';
  };
  const rewriteChatIds = sessions.flatMap(({ chatId, robotCode = '' }) => {
    const group = classify(robotCode.trim());
    counts[group] += 1;
    return group === 'tier1' || group === 'tier2' ? [chatId] : [];
  });
  return { status: 'planned', rewriteChatIds, counts };
}

function findObstacle({
  brandId,
  corpConfig,
  doneBrandId,
}: ChatRewriteInput): Exclude<ChatRewritePlan['status'], 'planned'> | undefined {
  if (!brandId) return 'skipped-no-brand';
  if (!corpConfig) return 'skipped-no-corp-config';
  if (corpConfig.brandId !== brandId) return 'skipped-brand-mismatch';
  return doneBrandId === brandId ? 'skipped-already-done' : undefined;
}

/** Selects the pairings of the organisation's robot. Those that its own channel already has are deleted. */
export function planLegacyTambloPairingRewrite({
  brandHit,
  corpClientId,
  rows,
  corpOccupiedKeys,
}: PairingRewriteInput): PairingRewritePlan {
  const plan: PairingRewritePlan = {
    status: 'planned',
    rewritePairingIds: [],
    deletePairingIds: [],
    skippedOrphanRobotId: 0,
  };
  if (!brandHit) return { ...plan, status: 'skipped-no-brand' };
  if (!corpClientId) return { ...plan, status: 'skipped-no-corp-config' };
  for (const { pairingId, robotId, bindingKey } of rows) {
    if (robotId !== corpClientId) plan.skippedOrphanRobotId += 1;
    else if (corpOccupiedKeys.has(occupiedKey(robotId, bindingKey))) {
      plan.deletePairingIds.push(pairingId);
    } else plan.rewritePairingIds.push(pairingId);
  }
  return plan;
}
