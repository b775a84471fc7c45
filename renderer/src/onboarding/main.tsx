/*
 * Mounts the onboarding screen as the page named "onboarding".
 */
import { mountPage } from "../../shared/shell/pageShell.tsx";
import { OnboardingScreen } from "./OnboardingScreen.tsx";

mountPage("onboarding", OnboardingScreen);
