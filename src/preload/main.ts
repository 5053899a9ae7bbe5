import { WordList } from '../lib/spelling/word-list.ts';
import { createPageApi, relayConnectivity } from './create-page-api.ts';
import { relayStreamPorts } from './stream-ports.ts';
import { connect } from './transport.ts';

const transport = connect();
/** Whoever works in another language would see every word marked. */
const spellchecker = navigator.language.startsWith('en')
  ? new WordList(async () => {
      // Half a message stands there from the start, and its conversation comes first.
      await new Promise((resolve) => requestIdleCallback(resolve));
      return (await fetch('/words.txt')).text();
    })
  : undefined;
if (transport) {
  Object.defineProperty(globalThis, 'api', { value: createPageApi(transport, spellchecker), enumerable: true });
  relayConnectivity(transport, globalThis);
  relayStreamPorts(transport, window);
}
