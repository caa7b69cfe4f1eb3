// One import an icon, so that only these reach the bundle.
import ActivityIcon from "lucide-react-native/icons/activity";
import ArchiveIcon from "lucide-react-native/icons/archive";
import ArchiveRestoreIcon from "lucide-react-native/icons/archive-restore";
import ArrowDownIcon from "lucide-react-native/icons/arrow-down";
import ArrowLeftIcon from "lucide-react-native/icons/arrow-left";
import ArrowRightIcon from "lucide-react-native/icons/arrow-right";
import ArrowUpIcon from "lucide-react-native/icons/arrow-up";
import BanIcon from "lucide-react-native/icons/ban";
import BatteryIcon from "lucide-react-native/icons/battery";
import BellIcon from "lucide-react-native/icons/bell";
import BellOffIcon from "lucide-react-native/icons/bell-off";
import BluetoothIcon from "lucide-react-native/icons/bluetooth";
import BookOpenIcon from "lucide-react-native/icons/book-open";
import BookmarkIcon from "lucide-react-native/icons/bookmark";
import BrushIcon from "lucide-react-native/icons/brush";
import CalculatorIcon from "lucide-react-native/icons/calculator";
import CalendarIcon from "lucide-react-native/icons/calendar";
import CameraIcon from "lucide-react-native/icons/camera";
import ChartColumnIcon from "lucide-react-native/icons/chart-column";
import CheckIcon from "lucide-react-native/icons/check";
import CheckCheckIcon from "lucide-react-native/icons/check-check";
import ChevronDownIcon from "lucide-react-native/icons/chevron-down";
import ChevronLeftIcon from "lucide-react-native/icons/chevron-left";
import ChevronRightIcon from "lucide-react-native/icons/chevron-right";
import ChevronUpIcon from "lucide-react-native/icons/chevron-up";
import CircleIcon from "lucide-react-native/icons/circle";
import CircleCheckIcon from "lucide-react-native/icons/circle-check";
import ClipboardPasteIcon from "lucide-react-native/icons/clipboard-paste";
import ClockIcon from "lucide-react-native/icons/clock";
import CloudSunIcon from "lucide-react-native/icons/cloud-sun";
import ContactIcon from "lucide-react-native/icons/contact";
import CopyIcon from "lucide-react-native/icons/copy";
import CropIcon from "lucide-react-native/icons/crop";
import CrownIcon from "lucide-react-native/icons/crown";
import DatabaseIcon from "lucide-react-native/icons/database";
import DeleteIcon from "lucide-react-native/icons/delete";
import DownloadIcon from "lucide-react-native/icons/download";
import EllipsisIcon from "lucide-react-native/icons/ellipsis";
import EllipsisVerticalIcon from "lucide-react-native/icons/ellipsis-vertical";
import EraserIcon from "lucide-react-native/icons/eraser";
import ExternalLinkIcon from "lucide-react-native/icons/external-link";
import EyeIcon from "lucide-react-native/icons/eye";
import EyeOffIcon from "lucide-react-native/icons/eye-off";
import FaceSlightlySmilingIcon from "lucide-react-native/icons/face-slightly-smiling";
import FileIcon from "lucide-react-native/icons/file";
import FileTextIcon from "lucide-react-native/icons/file-text";
import FingerprintPatternIcon from "lucide-react-native/icons/fingerprint-pattern";
import FlagIcon from "lucide-react-native/icons/flag";
import FolderIcon from "lucide-react-native/icons/folder";
import ForwardIcon from "lucide-react-native/icons/forward";
import GhostIcon from "lucide-react-native/icons/ghost";
import GlobeIcon from "lucide-react-native/icons/globe";
import HashIcon from "lucide-react-native/icons/hash";
import HeadphonesIcon from "lucide-react-native/icons/headphones";
import HeartIcon from "lucide-react-native/icons/heart";
import HourglassIcon from "lucide-react-native/icons/hourglass";
import ImageIcon from "lucide-react-native/icons/image";
import ImagesIcon from "lucide-react-native/icons/images";
import InboxIcon from "lucide-react-native/icons/inbox";
import InfoIcon from "lucide-react-native/icons/info";
import KeyIcon from "lucide-react-native/icons/key";
import LanguagesIcon from "lucide-react-native/icons/languages";
import LayersIcon from "lucide-react-native/icons/layers";
import LinkIcon from "lucide-react-native/icons/link";
import ListIcon from "lucide-react-native/icons/list";
import LockIcon from "lucide-react-native/icons/lock";
import LockOpenIcon from "lucide-react-native/icons/lock-open";
import LogOutIcon from "lucide-react-native/icons/log-out";
import MailIcon from "lucide-react-native/icons/mail";
import MapPinIcon from "lucide-react-native/icons/map-pin";
import Maximize2Icon from "lucide-react-native/icons/maximize-2";
import MegaphoneIcon from "lucide-react-native/icons/megaphone";
import MenuIcon from "lucide-react-native/icons/menu";
import MessageCircleIcon from "lucide-react-native/icons/message-circle";
import MicIcon from "lucide-react-native/icons/mic";
import MicOffIcon from "lucide-react-native/icons/mic-off";
import Minimize2Icon from "lucide-react-native/icons/minimize-2";
import MinusIcon from "lucide-react-native/icons/minus";
import MonitorIcon from "lucide-react-native/icons/monitor";
import MoonIcon from "lucide-react-native/icons/moon";
import NotebookPenIcon from "lucide-react-native/icons/notebook-pen";
import PaletteIcon from "lucide-react-native/icons/palette";
import PaperclipIcon from "lucide-react-native/icons/paperclip";
import PauseIcon from "lucide-react-native/icons/pause";
import PencilIcon from "lucide-react-native/icons/pencil";
import PhoneIcon from "lucide-react-native/icons/phone";
import PhoneIncomingIcon from "lucide-react-native/icons/phone-incoming";
import PhoneMissedIcon from "lucide-react-native/icons/phone-missed";
import PhoneOffIcon from "lucide-react-native/icons/phone-off";
import PhoneOutgoingIcon from "lucide-react-native/icons/phone-outgoing";
import PinIcon from "lucide-react-native/icons/pin";
import PinOffIcon from "lucide-react-native/icons/pin-off";
import PlayIcon from "lucide-react-native/icons/play";
import PlusIcon from "lucide-react-native/icons/plus";
import QrCodeIcon from "lucide-react-native/icons/qr-code";
import RadioIcon from "lucide-react-native/icons/radio";
import Redo2Icon from "lucide-react-native/icons/redo-2";
import RefreshCwIcon from "lucide-react-native/icons/refresh-cw";
import RepeatIcon from "lucide-react-native/icons/repeat";
import ReplyIcon from "lucide-react-native/icons/reply";
import RotateCwIcon from "lucide-react-native/icons/rotate-cw";
import ScanFaceIcon from "lucide-react-native/icons/scan-face";
import ScanLineIcon from "lucide-react-native/icons/scan-line";
import ScissorsIcon from "lucide-react-native/icons/scissors";
import SearchIcon from "lucide-react-native/icons/search";
import SendIcon from "lucide-react-native/icons/send";
import ServerIcon from "lucide-react-native/icons/server";
import SettingsIcon from "lucide-react-native/icons/settings";
import Share2Icon from "lucide-react-native/icons/share-2";
import ShieldIcon from "lucide-react-native/icons/shield";
import ShieldAlertIcon from "lucide-react-native/icons/shield-alert";
import ShieldCheckIcon from "lucide-react-native/icons/shield-check";
import SirenIcon from "lucide-react-native/icons/siren";
import SlidersHorizontalIcon from "lucide-react-native/icons/sliders-horizontal";
import SmartphoneIcon from "lucide-react-native/icons/smartphone";
import SparklesIcon from "lucide-react-native/icons/sparkles";
import SquareCenterlineDashedHorizontalIcon from "lucide-react-native/icons/square-centerline-dashed-horizontal";
import StarIcon from "lucide-react-native/icons/star";
import StickerIcon from "lucide-react-native/icons/sticker";
import SunIcon from "lucide-react-native/icons/sun";
import SwitchCameraIcon from "lucide-react-native/icons/switch-camera";
import TagIcon from "lucide-react-native/icons/tag";
import TimerIcon from "lucide-react-native/icons/timer";
import TrashIcon from "lucide-react-native/icons/trash";
import TriangleAlertIcon from "lucide-react-native/icons/triangle-alert";
import TypeIcon from "lucide-react-native/icons/type";
import Undo2Icon from "lucide-react-native/icons/undo-2";
import UploadIcon from "lucide-react-native/icons/upload";
import UserIcon from "lucide-react-native/icons/user";
import UserMinusIcon from "lucide-react-native/icons/user-minus";
import UserPlusIcon from "lucide-react-native/icons/user-plus";
import UserXIcon from "lucide-react-native/icons/user-x";
import UsersIcon from "lucide-react-native/icons/users";
import VibrateIcon from "lucide-react-native/icons/vibrate";
import VideoIcon from "lucide-react-native/icons/video";
import VideoOffIcon from "lucide-react-native/icons/video-off";
import Volume2Icon from "lucide-react-native/icons/volume-2";
import VolumeXIcon from "lucide-react-native/icons/volume-x";
import WifiIcon from "lucide-react-native/icons/wifi";
import WifiOffIcon from "lucide-react-native/icons/wifi-off";
import XIcon from "lucide-react-native/icons/x";
import ZapIcon from "lucide-react-native/icons/zap";

/**
 * The keys are the app's own names and the values the pictures behind them, so a picture can be
 * swapped here without touching its users. Several names differ from lucide's: Backspace draws
 * `delete`, Broadcast `radio`, Chat `message-circle`, Flip the dashed centre line, Poll
 * `chart-column`, Text `type`, Trim `scissors`, Warning `triangle-alert`. Look for the purpose
 * before adding a second entry for the same picture. A new icon needs both its import above and an
 * entry here, as IconName is taken from these keys. `as const` makes the entries read-only to the
 * compiler.
 */
export const ICONS = {
  Activity: ActivityIcon,
  Archive: ArchiveIcon,
  ArchiveRestore: ArchiveRestoreIcon,
  ArrowDown: ArrowDownIcon,
  ArrowLeft: ArrowLeftIcon,
  ArrowRight: ArrowRightIcon,
  ArrowUp: ArrowUpIcon,
  Backspace: DeleteIcon,
  Ban: BanIcon,
  Battery: BatteryIcon,
  Bell: BellIcon,
  BellOff: BellOffIcon,
  Bluetooth: BluetoothIcon,
  Book: BookOpenIcon,
  Bookmark: BookmarkIcon,
  Broadcast: RadioIcon,
  Brush: BrushIcon,
  Calculator: CalculatorIcon,
  Calendar: CalendarIcon,
  Camera: CameraIcon,
  Chat: MessageCircleIcon,
  Check: CheckIcon,
  CheckCheck: CheckCheckIcon,
  CheckCircle: CircleCheckIcon,
  ChevronDown: ChevronDownIcon,
  ChevronLeft: ChevronLeftIcon,
  ChevronRight: ChevronRightIcon,
  ChevronUp: ChevronUpIcon,
  Circle: CircleIcon,
  Clock: ClockIcon,
  Contact: ContactIcon,
  Copy: CopyIcon,
  Crop: CropIcon,
  Crown: CrownIcon,
  Database: DatabaseIcon,
  Download: DownloadIcon,
  Eraser: EraserIcon,
  ExternalLink: ExternalLinkIcon,
  Eye: EyeIcon,
  EyeOff: EyeOffIcon,
  File: FileIcon,
  FileText: FileTextIcon,
  Fingerprint: FingerprintPatternIcon,
  Flag: FlagIcon,
  Flip: SquareCenterlineDashedHorizontalIcon,
  Folder: FolderIcon,
  Forward: ForwardIcon,
  Ghost: GhostIcon,
  Globe: GlobeIcon,
  Hash: HashIcon,
  Headphones: HeadphonesIcon,
  Heart: HeartIcon,
  Hourglass: HourglassIcon,
  Image: ImageIcon,
  Images: ImagesIcon,
  Inbox: InboxIcon,
  Info: InfoIcon,
  Key: KeyIcon,
  Languages: LanguagesIcon,
  Layers: LayersIcon,
  Link: LinkIcon,
  List: ListIcon,
  Lock: LockIcon,
  LockOpen: LockOpenIcon,
  LogOut: LogOutIcon,
  Mail: MailIcon,
  MapPin: MapPinIcon,
  Maximize: Maximize2Icon,
  Megaphone: MegaphoneIcon,
  Menu: MenuIcon,
  Mic: MicIcon,
  MicOff: MicOffIcon,
  Minimize: Minimize2Icon,
  Minus: MinusIcon,
  Monitor: MonitorIcon,
  Moon: MoonIcon,
  More: EllipsisIcon,
  MoreVertical: EllipsisVerticalIcon,
  Notebook: NotebookPenIcon,
  Palette: PaletteIcon,
  PaperClip: PaperclipIcon,
  Paste: ClipboardPasteIcon,
  Pause: PauseIcon,
  Pencil: PencilIcon,
  Phone: PhoneIcon,
  PhoneIncoming: PhoneIncomingIcon,
  PhoneMissed: PhoneMissedIcon,
  PhoneOff: PhoneOffIcon,
  PhoneOutgoing: PhoneOutgoingIcon,
  Pin: PinIcon,
  PinOff: PinOffIcon,
  Play: PlayIcon,
  Plus: PlusIcon,
  Poll: ChartColumnIcon,
  QrCode: QrCodeIcon,
  Redo: Redo2Icon,
  Refresh: RefreshCwIcon,
  Repeat: RepeatIcon,
  Reply: ReplyIcon,
  Rotate: RotateCwIcon,
  Scan: ScanLineIcon,
  ScanFace: ScanFaceIcon,
  Search: SearchIcon,
  Send: SendIcon,
  Server: ServerIcon,
  Settings: SettingsIcon,
  Share: Share2Icon,
  Shield: ShieldIcon,
  ShieldAlert: ShieldAlertIcon,
  ShieldCheck: ShieldCheckIcon,
  Siren: SirenIcon,
  Sliders: SlidersHorizontalIcon,
  Smartphone: SmartphoneIcon,
  Smile: FaceSlightlySmilingIcon,
  Sparkles: SparklesIcon,
  Speaker: Volume2Icon,
  SpeakerOff: VolumeXIcon,
  Star: StarIcon,
  Sticker: StickerIcon,
  Sun: SunIcon,
  SwitchCamera: SwitchCameraIcon,
  Tag: TagIcon,
  Text: TypeIcon,
  Timer: TimerIcon,
  Trash: TrashIcon,
  Trim: ScissorsIcon,
  Undo: Undo2Icon,
  Upload: UploadIcon,
  User: UserIcon,
  UserMinus: UserMinusIcon,
  UserPlus: UserPlusIcon,
  UserX: UserXIcon,
  Users: UsersIcon,
  Vibrate: VibrateIcon,
  Video: VideoIcon,
  VideoOff: VideoOffIcon,
  Warning: TriangleAlertIcon,
  Weather: CloudSunIcon,
  Wifi: WifiIcon,
  WifiOff: WifiOffIcon,
  X: XIcon,
  Zap: ZapIcon,
} as const;

/**
 * The union of the keys above, so it follows the table by itself: "Trim" is an IconName, while
 * lucide's own "Scissors" is not. Renaming or removing an entry turns each literal use of the old
 * name into a compile error, which makes such a change easy to follow through. The type is gone at
 * run time: a name that comes from stored or received data has to be looked up in ICONS first,
 * since an unknown key gives undefined there instead of a component.
 */
export type IconName = keyof typeof ICONS;
