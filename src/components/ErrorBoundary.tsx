/*
 * Catches errors thrown while its children are drawn, reports them and shows a fallback in their
 * place. React first sets the state through the static method, then calls componentDidCatch once
 * the fallback is in place. The standard fallback reads the theme, so the boundary has to lie
 * within the ThemeProvider.
 */
import { Component, type ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import i18n from "@/i18n";
import { useTheme } from "@/theme";
import { AppText } from "./AppText";
import { GhostButton } from "./GhostButton";

interface ErrorBoundaryProps {
  children: ReactNode;
  onError?: (error: unknown) => void;
  /** In place of the children, until `reset` draws them again. */
  fallback?: (reset: () => void) => ReactNode;
}

interface ErrorBoundaryState {
  hasError: boolean;
}

/** Keeps a screen that can't be drawn from taking the whole app with it. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state: ErrorBoundaryState = { hasError: false };

  static getDerivedStateFromError = (): ErrorBoundaryState => ({ hasError: true });

  override componentDidCatch(error: unknown): void {
    this.props.onError?.(error);
  }

  /**
   * An arrow function, as it is handed on without its object. If the children fail again, the
   * fallback returns and onError is called once more.
   */
  reset = (): void => this.setState({ hasError: false });

  override render(): ReactNode {
    const { children, fallback } = this.props;
    if (!this.state.hasError) return children;
    return fallback ? fallback(this.reset) : <Fallback onRetry={this.reset} />;
  }
}

/**
 * A component of its own because the class can't use hooks.
 */
function Fallback({ onRetry }: { onRetry: () => void }) {
  const { t } = useTheme();
  return (
    <View style={[styles.page, { backgroundColor: t.bg }]}>
      <AppText t={t}>{i18n.t("common.brokenScreen")}</AppText>
      <GhostButton
        t={t}
        label={i18n.t("common.retry")}
        full={false}
        onPress={onRetry}
        style={styles.button}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, alignItems: "center", justifyContent: "center", gap: 20, padding: 24 },
  button: { alignSelf: "center" },
});
