import { type RefObject, useEffect, useRef } from "react";

/** For work that ends later: whether the component is still there to hear of it. */
export function useMounted(): RefObject<boolean> {
  const mounted = useRef(true);
  useEffect(() => {
    mounted.current = true;
    return () => {
      mounted.current = false;
    };
  }, []);
  return mounted;
}
