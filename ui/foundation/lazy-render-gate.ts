import { type Ref, ref, watch } from 'vue';

/**
 * Becomes true with the condition and then stays true. So content is only built when it is first needed, and is kept after
 * that.
 */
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
