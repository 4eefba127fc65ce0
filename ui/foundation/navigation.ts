import { getCurrentInstance, type PropType } from 'vue';

/** The target of a tap: `to` uses the router, `url` leaves the app's pages. */
export const routeProps = {
  to: [String, Object] as PropType<string | Record<string, unknown>>,
  url: String,
  replace: Boolean,
};

interface Router {
  push(to: unknown): Promise<unknown>;
  replace(to: unknown): Promise<unknown>;
}

/** To be called in `setup`. The returned function uses the component's `routeProps`. */
export function useNavigation(props: { to?: unknown; url?: string; replace?: boolean }) {
  const router = getCurrentInstance()!.appContext.config.globalProperties.$router as Router | undefined;
  return function navigateOnClick(): void {
    if (props.to && router) void (props.replace ? router.replace(props.to) : router.push(props.to));
    else if (props.url) props.replace ? location.replace(props.url) : location.assign(props.url);
  };
}
