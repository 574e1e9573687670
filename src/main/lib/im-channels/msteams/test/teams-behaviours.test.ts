import { describeChannelBehaviours } from '../../test/channel-behaviours.ts';
import { openFakeTeamsChannel } from './fake-teams-channel.ts';

describeChannelBehaviours('Microsoft Teams', () => openFakeTeamsChannel());
