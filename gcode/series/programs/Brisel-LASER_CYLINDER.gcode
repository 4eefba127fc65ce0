# date=2024_03_05_14_07_09
# version=1.0.0
# algorithmVersion=1.0.0
# gc={"size":{"w":498,"h":330}}
# gc={"offset":{"x":0,"y":0}}
# gc={"start":{"x":0,"y":120.0000}}
# gc={"keys":["x","u"],"rm":-1}
# timeConfig={"vectorAccel":500,"bitmapAccel":700,"thresholdAngle":1}
G90
G0 F3000
# BX4 HEAD
M110 X1 Y1 Z1
M109 S1

M7S1
M96 S0
G90
G0Z0
G92 U0
M32 X3200

M535U0.59917

G0X120Y100

G0 F9600
M9064 B3
M9039 C2
G1 F1000
# VECTOR START
G90
M4

# blockConfig={"powerFactor": 0.5, "isVector": true} 
(cut.svg: power 500, speed 600, z 0)
# VECTOR START
G90
M4

# blockConfig={"powerFactor": 0.2, "isVector": true} 
(score.svg: power 200, speed 3000, z 0)
# BX4 BITMAP START
M4


G0 Y120
# blockConfig={"powerFactor":0.6,"density":10,"power":[10,600],"bitmapMode":"grayscale","isVector":false}
(photo.png: power 600, speed 4800, z 0)
G90
G0X120Y100

G0 U0

# END
G0Z0
M9064 B0
M9039 C0
# END
M6
# BX4 TAIL
