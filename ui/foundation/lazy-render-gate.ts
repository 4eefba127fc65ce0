import { type Ref, ref, watch } from 'vue';

/** Turns true with the condition and stays true: content behind it is built on first need and kept. */
export function lazyRenderGate(condition: () => boolean): Readonly<Ref<boolean>> {
  const built = ref(false);
  watch(
    condition,
    (met) => {
      if (met) built.value = true;
    },
    { immediate: true, flush: 'sync' },
  );
  return built;
}
