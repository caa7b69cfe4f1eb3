import { quiet } from "./quiet";

/**
 * The native half of the animation packages. There is no second thread: what should run there, doesn't,
 * so every value stays as it began.
 */
export const workletsProxy = new Proxy(
  {
    createSynchronizable: (value: object) => ({ value }),
    synchronizableGetBlocking: () => false,
    synchronizableGetDirty: () => false,
    getStaticFeatureFlag: () => false,
    getUIRuntimeHolder: () => ({}),
    getUISchedulerHolder: () => ({}),
  },
  {
    get(known, name) {
      if (name in known) return Reflect.get(known, name);
      return String(name).startsWith("create") ? () => ({}) : () => {};
    },
  },
);

let lastId = 0;
const newId = () => ++lastId;

export const reanimatedProxy = quiet({
  getStaticFeatureFlag: () => false,
  getSettledUpdates: () => [],
  registerEventHandler: newId,
  registerSensor: newId,
  subscribeForKeyboardEvents: newId,
});
