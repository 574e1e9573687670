import { describeChannelBehaviours } from '../../test/channel-behaviours.ts';
import { openFakeSlackChannel } from './fake-slack-channel.ts';

describeChannelBehaviours('Slack', () => openFakeSlackChannel());
