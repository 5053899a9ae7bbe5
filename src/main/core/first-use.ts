import { APP_NAME } from '../../lib/brand.ts';
import { errorText } from '../../lib/error-text.ts';
import { Logger } from '../base/logger.ts';

/** For whoever uses what could not be loaded. */
export const NOT_STARTED = `Part of ${APP_NAME} did not start, and a restart helps`;

type AsyncMethod = (...args: never[]) => Promise<unknown>;

/** The large part of a feature, whose code is loaded when somebody first needs it. */
export class FirstUse<Feature> {
  /** Resolves when it is loaded, which waiting for this does not bring about. */
  readonly whenLoaded: Promise<Feature>;
  readonly #name: string;
  readonly #load: () => Promise<Feature>;
  #loading: Promise<Feature> | undefined;
  #loaded: Feature | undefined;

  constructor(name: string, load: () => Promise<Feature>) {
    this.#name = name;
    const { promise, resolve } = Promise.withResolvers<Feature>();
    this.whenLoaded = promise;
    this.#load = async () => {
      const feature = await load();
      resolve(feature);
      return feature;
    };
  }

  /** Undefined until it was used: for hooks and questions that need not wake it. */
  get loaded(): Feature | undefined {
    return this.#loaded;
  }

  /**
   * Loads once. A failure stays, since half of the feature's channels may be served already: only another start helps, also
   * where the reason has passed by then.
   */
  get(): Promise<Feature> {
    return (this.#loading ??= this.#load().then(
      (feature) => (this.#loaded = feature),
      (error: unknown) => {
        Logger.error('A feature could not be loaded', { feature: this.#name }, error);
        throw new Error(`${NOT_STARTED}: ${errorText(error)}`, { cause: error });
      },
    ));
  }

  /**
   * Asynchronous methods of one of the feature's objects, each of which loads the feature and goes on there:
   * `chatEngine.addUnits({ spec: planning.standIn((it) => it.spec, ['getActiveSpec']) })`.
   * Spread it beside methods that answer from `loaded`.
   */
  standIn<Name extends string, Unit extends Record<Name, AsyncMethod>>(
    pick: (feature: Feature) => Unit,
    methods: readonly Name[],
  ): Pick<Unit, Name>;
  standIn(
    pick: (feature: Feature) => Record<string, (...args: unknown[]) => unknown>,
    methods: readonly string[],
  ): object {
    return Object.fromEntries(
      methods.map((name) => [name, async (...args: unknown[]) => pick(await this.get())[name]?.(...args)]),
    );
  }
}
