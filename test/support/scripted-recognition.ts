import Module from 'node:module';

/**
 * Loaded into the app's processes ahead of their own code: the speech engine hears what `TEST_HEARD` says, whatever is
 * recorded, since no trained model is at hand. All else of its library is the real one.
 */
const heard = process.env['TEST_HEARD'];
const internals = Module as unknown as { _load(request: string, ...rest: unknown[]): object };
const load = internals._load;
if (process.title.startsWith('Reroruv speech'))
  internals._load = (request, ...rest) => {
    const library = load.call(internals, request, ...rest);
    if (!request.endsWith('sherpa-onnx-node')) return library;
    const recognizer = { createStream: () => ({ acceptWaveform() {} }), decodeAsync: async () => ({ text: heard }) };
    return { ...library, OfflineRecognizer: { createAsync: async () => recognizer } };
  };
